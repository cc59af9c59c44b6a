/*
 * Runs the app's services against the server's test world, once with and once without access to
 * payments, and checks that both sides agree. The access is set before the club is entered. Then
 * the test looks at the invoice menu, the treasurer check and the right to collect money for an
 * event, and finally sends a payment request itself.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { InvoiceMenuService } from '@app/payments/invoices/data/invoice-menu.service';
import { TeamPaymentsService } from '@app/payments/invoices/data/team-payments.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { Invoice } from '@common/wire/payments/invoices';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { beforeEach, expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { signIn } from '../../../../../server/src/testing/device';
import { EventFixtureService } from './event-fixture.service';
import { EventRightsService } from './event-rights.service';

beforeEach(() => vi.useFakeTimers());

it.each([false, true])(
  'offers only what the server allows; without access to payments: %s',
  async (noPayments) => {
    const { world, enter, userAccountId } = await signIn('Gwenllian Prys-Abercrombie');
    const member = world.membership('saltmarsh', userAccountId);
    const { addresses } = directoryOf(world);
    const address = addresses.get(member?.addressId ?? 0);
    if (!member || !address) throw new Error('She is an administrator there');
    // The flag is kept in two records, the membership and the address, and both must say the same.
    member.noPayments = noPayments;
    addresses.set(member.addressId, { ...address, clubAccesses: { access: { noPayments } } });
    // Injecting the service creates it, so it exists before the club is entered, though its result
    // isn't used.
    TestBed.inject(ContactLabelService);
    const calendar = TestBed.inject(EventFixtureService);
    enter('saltmarsh');
    // Lets the timers and promises of the next six seconds run, so that the events are there when
    // they are read below.
    await vi.advanceTimersByTimeAsync(6000);

    // Stands in for the action sheet and records the options with which the menu is opened.
    const shown = vi.fn(async () => ({ present: async () => undefined, onDidDismiss: async () => ({}) }));
    vi.spyOn(TestBed.inject(ActionSheetController), 'create').mockImplementation(shown as never);
    const invoice = {
      paidTimestamp: -1,
      invoiceProducts: [{}],
      stripeInvoiceItems: [],
    } as unknown as Invoice;
    await TestBed.inject(InvoiceMenuService).openMenu(invoice);
    // The quotes make sure that only the exact text "credit" matches, not a longer word.
    expect(JSON.stringify(shown.mock.calls).includes('"credit"')).toBe(!noPayments);
    expect(TestBed.inject(TeamPaymentsService).isTreasurer()).toBe(!noPayments);
    const ball = calendar.events.find(({ title }) => title === 'Winter ball');
    // If the event isn't found, the value is `undefined`, which equals neither expected result, so
    // the test fails.
    expect(ball && TestBed.inject(EventRightsService).canCollectMoney(ball)).toBe(!noPayments);

    const answer = TestBed.inject(WebsocketService).request('recordPartPayment', {
      existingStripeInvoiceId: 0,
      stripeInvoiceId: 0,
      targetUserAccountId: userAccountId,
      amount: 5,
      clubIncome: -1,
      notes: '',
    });
    // Only a `RequestError` with this message counts as a refusal. Success and any other error
    // give false.
    const refused = await answer.then(
      () => false,
      (error) => error instanceof RequestError && /Only treasurers/.test(error.message),
    );
    expect(refused).toBe(noPayments);
  },
);
