/*
 * Runs addJoinedTeams with stubbed services for a purchase that brings teams 1 and 2, while the
 * existing teams and the buyer's choice vary.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalService } from '@app/shared/modal.service';
import type { Invoice } from '@common/wire/payments/invoices';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { ClubProductsService } from '../../products/data/club-products.service';
import { JoinedTeamsService } from './joined-teams.service';

// With [1, 2, 3] both bought teams exist, so the dialog decides, and an empty choice counts as
// cancelling. With [2, 3] only team 2 is left and is joined without the dialog. With [3] neither
// is left, so the invoice comes back without teams.
it.each([
  { offered: [1, 2, 3], chosen: [2], teams: [2] },
  { offered: [1, 2, 3], chosen: [], teams: 'turned back' },
  { offered: [2, 3], chosen: [], teams: [2] },
  { offered: [3], chosen: [], teams: undefined },
])('joins $teams of the teams 1 and 2 if $offered exist', async ({ offered, chosen, teams }) => {
  const labels = offered.map((contactLabelId) => ({
    contactLabelId,
    parentContactLabelId: -1,
    deletedDate: -1,
  }));
  const open = vi.fn(async () => ({ selectedContactLabelIds: chosen }));
  TestBed.configureTestingModule({
    providers: [
      { provide: ClubProductsService, useValue: { getProducts: async () => [] } },
      { provide: ClubService, useValue: { getCurrentClub: () => ({}) } },
      { provide: ContactLabelService, useValue: { currentContactLabels: of(labels) } },
      { provide: ModalService, useValue: { open } },
    ],
  });
  const line = { boughtContactLabelIds: [1, 2] };
  const invoice = { userAccountId: 7, invoiceProducts: [line], stripeInvoiceItems: [] } as unknown as Invoice;
  const paid = await TestBed.inject(JoinedTeamsService).addJoinedTeams(invoice);
  // Cancelling returns undefined, while an unchanged invoice has undefined userTeams. The text
  // keeps these two results apart.
  expect(paid ? paid.userTeams?.[0]?.teams : 'turned back').toEqual(teams);
});
