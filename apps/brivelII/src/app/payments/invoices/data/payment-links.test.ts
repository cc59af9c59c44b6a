/*
 * Runs sendPaymentLinks for three people with the sending replaced, and checks that only the one
 * whose email failed is returned and that a single message reports it.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ProgressService } from '@app/shared/data/progress.service';
import type { Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../../server/src/testing/device';
import { ClubInvoicesService } from './club-invoices.service';
import { PaymentLinksService } from './payment-links.service';

it('returns the members who didn’t get a reminder, so that only they get it again', async () => {
  const { enter } = await signIn('Gwenllian Prys-Abercrombie');
  enter('saltmarsh');
  // Does the work for one person after another, so that the prepared answers below reach them in a
  // fixed order.
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, people, work) => {
    for (const one of people) {
      await work(one);
    }
    return true;
  });
  const send = vi.spyOn(TestBed.inject(ClubInvoicesService), 'sendEmail').mockResolvedValue('success');
  // Single answers are used up before the default: Ada gets 'success', Bea false, and Cleo the
  // default 'success'.
  send.mockResolvedValueOnce('success').mockResolvedValueOnce(false);
  const told = vi.spyOn(TestBed.inject(AlertsService), 'showMessage').mockResolvedValue(undefined);
  const people = ['Ada', 'Bea', 'Cleo'].map(
    (firstName, at) => ({ firstName, lastName: '', userAccountId: at + 1, email: 'a@b.example' }) as Contact,
  );

  expect(await TestBed.inject(PaymentLinksService).sendPaymentLinks(people)).toEqual([people[1]]);
  expect(told.mock.calls).toEqual([['teamPayments.linksSent', 'teamPayments.linksFailed']]);
});
