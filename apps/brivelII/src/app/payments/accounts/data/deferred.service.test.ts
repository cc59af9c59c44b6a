/*
 * Checks when a deferred invoice still waits, which invoices the monthly payment takes, and how
 * much it may collect. The first table goes through `DeferredService`, with `AutoPayService`
 * replaced, so that the real `deferralStatus` decides. The other tests call the shared functions
 * directly. Both tables start from an invoice that passes, and each row overrides only the fields
 * it is about.
 */
import { TestBed } from '@angular/core/testing';
import { autoPayAccount, autoPayLimit, isAutoPayable } from '@common/auto-pay';
import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { expect, it, vi } from 'vitest';
import { AutoPayService } from './auto-pay.service';
import { DeferredService } from './deferred.service';

/**
 * With a limit of 60 days, 59 and 61 leave a day on either side, so the time that the tests take
 * doesn't matter.
 */
const daysAgo = (days: number) => Date.now() - days * DAY_MS;
const line = { stripeProductTypeId: ProductType.Ticket, autoPay: false };
const passed = 'Deferred payment date has passed : ';

it.each([
  ['one that was put off', {}, 60, true, undefined],
  ['one that never was', { goCardlessStatus: 'PENDING' }, 60, false, undefined],
  [
    'one about which a bank was asked in vain',
    { goCardlessStatus: 'requires_action', deferredById: 7 },
    60,
    true,
    undefined,
  ],
  ['one that was scanned too often', { overdueScanned: 3, stripeChargeError: 'no' }, 60, false, undefined],
  [
    'a refused card after the last day',
    { stripeChargeError: 'no', deferred: daysAgo(61) },
    60,
    true,
    undefined,
  ],
  ['one whose last day has passed', { deferred: daysAgo(61) }, 60, false, passed],
  [
    'the same with a reason',
    { deferred: daysAgo(61), handlerChargeError: 'late' },
    60,
    false,
    `${passed}late`,
  ],
  ['a failed collection in time', { handlerChargeError: 'late' }, 60, false, 'late'],
  ['the same in a club without a last day', { handlerChargeError: 'late' }, 0, true, undefined],
  [
    'what only the monthly payment takes',
    { invoiceProducts: [{ ...line, autoPay: true }] },
    60,
    false,
    undefined,
  ],
])('knows whether %s is still deferred', (_, fields, deferredPaymentDays, isWaiting, failNotes) => {
  // Always answers that the invoice isn't paid monthly. The last row of the table therefore
  // depends on the product's own `autoPay` flag.
  const autoPay = { isInvoiceAutoPayAble: vi.fn(() => false) };
  TestBed.configureTestingModule({ providers: [{ provide: AutoPayService, useValue: autoPay }] });
  // `fields` is spread last, so a row can replace these values, including the whole
  // `invoiceProducts` array.
  const usual = { goCardlessStatus: 'DEFERRED', overdueScanned: 0, deferred: daysAgo(59) };
  const invoice = { ...usual, invoiceProducts: [line], ...fields } as unknown as Invoice & {
    failNotes?: string;
  };
  const club = { deferredPaymentDays } as ClubRecord;
  expect(TestBed.inject(DeferredService).isDeferred(invoice, club)).toBe(isWaiting);
  // `isDeferred` writes the reason onto the invoice it was given. Undefined means that it ended
  // without a reason or is still waiting.
  expect(invoice.failNotes).toBe(failNotes);
});

const product = { stripeProductTypeId: ProductType.MatchFee, autoPay: true, stripeConnectedAccountId: 7 };
const credit = { stripeProductTypeId: ProductType.Credit };
const event = { eventFixtureId: 3, invoiceEvent: { spacesAvailable: 2 } };

// The invoice is for 40, so a limit of 50 takes it and 30 doesn't. A product without an account is
// accepted, one of account 8 is not. An event with limited spaces is taken only once someone has
// deferred it. A credit passes even when paid and with a limit of 0.
it.each([
  [{}, 50, true],
  [{}, 30, false],
  [{}, 0, false],
  [{ paidTimestamp: 5 }, 50, false],
  [{ goCardlessStatus: 'PENDING' }, 50, false],
  [{ invoiceProducts: [{ ...product, stripeConnectedAccountId: undefined }] }, 50, true],
  [{ invoiceProducts: [{ ...product, stripeConnectedAccountId: 8 }] }, 50, false],
  [{ invoiceProducts: [{ ...product, autoPay: false }] }, 50, false],
  [event, 50, false],
  [{ ...event, deferredById: 4 }, 50, true],
  [{ invoiceProducts: [credit], paidTimestamp: 5 }, 0, true],
  [{ currency: 'kwd' }, 50, false],
])('knows which invoices are paid monthly: %j with a limit of %i', (fields, limit, isTaken) => {
  const invoice = {
    amount: 40,
    currency: 'gbp',
    paidTimestamp: -1,
    invoiceProducts: [product],
    ...fields,
  } as unknown as Invoice;
  // The spaces in the account text and the capitals in the club's currency are deliberate: neither
  // may change the result.
  expect(isAutoPayable(invoice, { currency: 'GBP' }, autoPayAccount(' STRIPE : 7 '), limit)).toBe(isTaken);
});

it('collects nothing without a payer, and no more than the member’s limit and the payer’s agreement allow', () => {
  const payer = (paymentMethod: string) => ({ address: { clubData: { autoPay: { paymentMethod } } } });
  // Without `by` there is no payer at all, which differs from a payer who uses another payment
  // method.
  const limit = (own: number, upTo: number, by?: string, currency = 'gbp') => {
    const member = { address: { autoPayLimit: own, autoPayAgreed: { upTo, currency } } };
    const club = { autoPayLimit: 30, currency: 'gbp' };
    return autoPayLimit(club, autoPayAccount('STRIPE:7'), member, by ? payer(by) : undefined);
  };
  expect(limit(50, 90)).toBe(0);
  expect(limit(50, 90, 'GOCARDLESS')).toBe(0);
  expect(limit(50, 90, 'STRIPE')).toBe(50);
  // A member's own limit of 0 counts as not set, so the club's 30 applies; it is below the agreed
  // 90.
  expect(limit(0, 90, 'STRIPE')).toBe(30);
  // The lower amount wins: the member's limit is 50, but the payer agreed to 20.
  expect(limit(50, 20, 'STRIPE')).toBe(20);
  // An agreement in another currency than the club's allows nothing, however high its amount.
  expect(limit(50, 90, 'STRIPE', 'jpy')).toBe(0);
  expect(autoPayAccount('STRIPE')).toBeUndefined();
});
