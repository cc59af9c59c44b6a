/*
 * Runs member deletion through the real `MemberAdminService` against a test server's world and
 * checks what is left there afterwards. Each test signs in, enters a club, replaces the
 * confirmation dialogs with spies and only then deletes a member. Time is faked, so a deletion is
 * started first, the clock is moved on, and its result is awaited last.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { PayerInvoicesService } from '@app/payments/invoices/data/payer-invoices.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import type { Invoice } from '@common/wire/payments/invoices';
import { beforeEach, expect, it, vi } from 'vitest';
import { ledgerOf } from '../../../../../server/src/payments/invoices/ledger';
import { signIn } from '../../../../../server/src/testing/device';
import { MemberAdminService } from './member-admin.service';
import { guardiansWithoutOtherChildren } from './member-page';

beforeEach(() => vi.useFakeTimers());

it('asks before deleting a guardian who owes money together with their child', async () => {
  const { enter, world } = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  // Picks the first member with exactly one guardian who is in the club only because of them.
  // Without such a pair in the test data, both names are undefined.
  const [[child, guardian] = []] = book.getViewAddressBook().flatMap((member) => {
    const [only, ...others] = guardiansWithoutOtherChildren(member, (id) => book.getContactSync(id));
    return only && !others.length ? [[member, only] as const] : [];
  });
  // Only the guardian has a payment due. The child and everybody else owe nothing.
  vi.spyOn(TestBed.inject(PayerInvoicesService), 'getPaymentsDue').mockImplementation(async (who) =>
    who === guardian!.userAccountId ? [{} as Invoice] : [],
  );
  // Says yes to every question except the one whose header ends in "unpaid", so the child is
  // deleted but the guardian stays.
  const ask = vi
    .spyOn(TestBed.inject(AlertsService), 'confirm')
    .mockImplementation(async (header = '') => !header.endsWith('unpaid'));
  // Not awaited yet, because timers stand still until the next line moves the clock.
  const isGone = TestBed.inject(MemberAdminService).deleteMember(child!, []);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await isGone).toBe(true);
  expect(ask).toHaveBeenCalledTimes(3);
  const isThere = [child!, guardian!].map((one) => !!world.membership('saltmarsh', one.userAccountId));
  expect(isThere).toEqual([false, true]);
});

it('offers to end the payment plan of a deleted member, but keeps what is already due', async () => {
  const { enter, world } = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const { userAccountId } = world.personNamed('Wren Ito');
  const products = (await TestBed.inject(ClubProductsService).getCurrentClubSeasonProducts()) || [];
  const plan = products.find(({ title }) => title === 'Adult membership in instalments')!;
  const made = await TestBed.inject(ClubInvoicesService).createInvoices({
    targetUserAccountId: userAccountId,
    eventFixtureId: -1,
    description: '',
    paymentDueDate: -1,
    invoiceItems: [
      { stripeInvoiceProductId: plan.currentStripeInvoiceProductId ?? 0, userAccountId, notes: '' },
    ],
  });
  const ids = (made || []).map(({ stripeInvoiceId }) => stripeInvoiceId);
  // Reads the ledger anew on each call, so the unpaid invoices can be compared before and after
  // the deletion.
  const open = () =>
    ledgerOf(world)('saltmarsh').findInvoices(
      (invoice) => ids.includes(invoice.stripeInvoiceId) && invoice.paidTimestamp === -1,
    );
  // With a single invoice, the last check could pass even if nothing had been cancelled.
  expect(open().length).toBeGreaterThan(1);
  vi.spyOn(TestBed.inject(LoaderService), 'withLoader').mockImplementation((work) => work());
  const ask = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const isGone = TestBed.inject(MemberAdminService).deleteMember(book.getContactSync(userAccountId)!, []);
  await vi.advanceTimersByTimeAsync(3000);
  expect(await isGone).toBe(true);
  expect(ask.mock.lastCall?.[0]).toContain('paymentCentre.plan.header');
  // Exactly one invoice is left, and it's already due. The later instalments are gone.
  expect(open().map(({ paymentDueTimestamp }) => paymentDueTimestamp <= Date.now())).toEqual([true]);
});
