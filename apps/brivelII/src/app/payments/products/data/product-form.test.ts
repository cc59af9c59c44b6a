/*
 * Checks the price, due date, concession and form helpers of the product editor with small
 * products built in memory. The product and student helpers supply complete records, so a test
 * names only the fields that matter to it. Tests that need Angular services get them from TestBed,
 * which is configured again before each test, while the others call plain functions. Expected
 * amounts are worked out by hand, mostly around one rule: a plan's total is its first payment plus
 * the remaining instalments.
 */
import { TestBed } from '@angular/core/testing';
import { DateTimeService } from '@app/platform/data/date-time.service';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { provideTranslateService } from '@ngx-translate/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import {
  adaptConcessionsToPlan,
  adaptPriceToPlan,
  addMatchingCashPrices,
  createConcessionRow,
  hasDuplicateTitles,
  toConcession,
  toConcessionRow,
} from './concession-rows';
import { copyPaymentTermsToConcessions, setupNewProduct } from './new-product';
import { getPriceOptions } from './ordered-options';
import { balancePrices, createDueDates, fitDueDates, parseAmount, reformatAmount } from './plan-prices';
import { ProductFormService } from './product-form.service';
import { resetUnusedFields } from './product-kinds';

/**
 * Given fields replace whole top-level fields of a new product in pounds. Nested objects such as
 * displayOptions aren't merged.
 */
const product = (fields: Partial<Product> = {}): Product => ({
  ...setupNewProduct({ currency: 'GBP' } as ClubRecord, 7, false),
  ...fields,
});
/**
 * A concession of product 1 whose card and cash prices are equal. Tests that need a separate cash
 * price override costCash.
 */
const student = (id: number, cost: number) => ({
  stripeProductId: id,
  baseProductId: 1,
  title: 'Student',
  cost,
  costCash: cost,
  currentStripeInvoiceProductId: id,
  deletedTimestamp: -1,
  concession: { stripeConcessionId: 1, concessionType: 'Student' },
});

beforeEach(() => TestBed.configureTestingModule({ providers: [provideTranslateService()] }));
// Runs after a failed test too, so that the fixed date of one test can't reach the next.
afterEach(() => vi.useRealTimers());

// The first payment is the total minus count - 1 instalments: 45 - 2 * 10.00 = 25.00. The second
// and third rows show that the instalment isn't rounded beforehand: 45 - 2 * 10.333 = 24.334 gives
// 24.33, while 10.33 gives 24.34. The last row expects a negative amount to come back as it is,
// which the form's amount validator then rejects.
it.each([
  ['45', '10.00', 3, 'totalCost', { cost: '25.00' }],
  ['45', '10.333', 3, 'totalCost', { cost: '24.33' }],
  ['45', '10.33', 3, 'totalCost', { cost: '24.34' }],
  ['60', '12,50', 4, 'totalCost', { cost: '22.50' }],
  ['10', '10.00', 3, 'totalCost', { cost: '-10.00' }],
] as const)('subtracts instalments from total %s', (totalCost, instalmentCost, count, changed, result) => {
  // The result holds only the field that must change, so the caller can patch it into the form
  // without touching what the user typed.
  expect(balancePrices({ cost: '0', instalmentCost, totalCost }, count, changed, 'gbp')).toEqual(result);
});

it('calculates the total from the instalments', () => {
  const prices = { cost: '25', instalmentCost: '12', totalCost: '0' };
  // 25 for the first payment plus 2 * 12 for the other two.
  expect(balancePrices(prices, 3, 'instalmentCost', 'gbp')).toEqual({ totalCost: '49.00' });
  for (const totalCost of ['', 'x']) {
    // While the total is empty or unreadable, the first payment stays as it was.
    expect(balancePrices({ ...prices, totalCost }, 3, 'totalCost', 'gbp')).toEqual({});
  }
  // 10.125 is exact in binary and rounds up, but 1.005 is stored slightly below its value and
  // rounds down to 1.00. Unreadable text stays, so that the user can correct it.
  const typed = ['10.125', '1.005', '7,5', 'x'];
  expect(typed.map((text) => reformatAmount(text, 'gbp'))).toEqual(['10.13', '1.00', '7.50', 'x']);
  // Unlike reformatAmount, parseAmount returns a number in each of these cases, with 0 for
  // negative and empty input.
  expect(['12,5', '-3', ''].map((text) => parseAmount(text, 'gbp'))).toEqual([12.5, 0, 0]);
  // Yen have no decimals.
  expect([reformatAmount('1000', 'jpy'), parseAmount('333.4', 'jpy')]).toEqual(['1000', 333]);
  // With three digits behind it, a comma or point separates thousands in yen, whereas "333.4"
  // above is rounded as a fraction.
  expect(['20,000', '20.000'].map((text) => parseAmount(text, 'jpy'))).toEqual([20_000, 20_000]);
});

it('uses the last day of shorter months for instalments', () => {
  // A time without a zone is read as local time, and noon keeps the date away from the change of
  // day.
  vi.useFakeTimers({ now: new Date('2027-01-31T12:00') });
  const dates = TestBed.inject(DateTimeService);
  const list = createDueDates(dates, 3, 1, 'MONTHS');
  const days = (times: number[]) => times.map((time) => dates.toFormat(time, 'd MMM'));
  // The third date is 28 Mar and not 31 Mar: once February has shortened the day, later dates keep
  // it.
  expect(days(list)).toEqual(['31 Jan', '28 Feb', '28 Mar']);
  // Extra instalments repeat the last known date, and a shorter plan drops dates from the end.
  expect(days(fitDueDates(list, 5)).slice(2)).toEqual(['28 Mar', '28 Mar', '28 Mar']);
  expect(fitDueDates(list, 2)).toEqual(list.slice(0, 2));
});

it('rejects negative amounts, and VAT without a rate', () => {
  const form = TestBed.inject(ProductFormService).configureInstallmentsPaymentForm(
    product({ cost: 20, instalmentCount: 3, instalmentCost: 10, vat: 0.2 }),
  );
  const { cost, vat, isVatApplicable, instalmentCount, totalCost } = form.controls;
  // The total is 20 + 2 * 10 = 40, and the rate of 0.2 is shown as a percentage.
  expect([totalCost.value, vat.value, form.valid]).toEqual(['40.00', '20', true]);
  cost.setValue('-5.00');
  expect(form.valid).toBe(false);
  // Each problem is repaired before the next one is made, so that every invalid result has a
  // single cause.
  cost.setValue('5');
  vat.setValue('');
  expect(form.valid).toBe(false);
  isVatApplicable.setValue(false);
  expect(form.valid).toBe(true);
  // One payment is valid in the other payment form, but a plan needs at least two.
  instalmentCount.setValue('1');
  expect(form.valid).toBe(false);
});

it('keeps a separate price for cash, and those fields of concessions that only the server uses', () => {
  const forms = TestBed.inject(ProductFormService);
  const different = forms.configureOneoffPaymentForm(product({ cost: 12, costCash: 10 }));
  expect(different.value).toMatchObject({ cardCharges: true, costCash: '10.00' });

  const base = product({ stripeProductId: 1, cost: 10, costCash: 10 });
  const types = [{ stripeConcessionId: 1, concessionType: 'Student' }];
  // Only the card price is typed, with a decimal comma. The cash price follows it to 4.5 because
  // card and cash prices were equal, and the stored id 5 must survive the conversion to a row and
  // back.
  const row = { ...toConcessionRow(student(5, 4), base), cost: '4,5' };
  expect(toConcession(row, base, types)).toMatchObject({ stripeProductId: 5, cost: 4.5, costCash: 4.5 });
  // "Goalkeepers" isn't among the known types, so it gets the concession id -1. Its price starts
  // at the product's 10.
  const added = createConcessionRow('Goalkeepers', base);
  expect(toConcession(added, base, types)).toMatchObject({
    cost: 10,
    concession: { stripeConcessionId: -1 },
  });
  // Titles are compared without regard to case, so "student" clashes with "Student".
  expect([
    hasDuplicateTitles([row, added]),
    hasDuplicateTitles([row, { ...added, title: 'student' }]),
  ]).toEqual([false, true]);
});

it('shows options in the order of the club, with new ones last', () => {
  const base = { stripeProductId: 1, concessionaryProducts: [student(5, 4), student(6, 3), student(7, 2)] };
  const ids = (displayOrder?: number[]) =>
    getPriceOptions(product({ ...base, displayOptions: displayOrder && { displayOrder } })).map(
      ({ stripeProductId }) => stripeProductId,
    );
  expect(ids()).toEqual([1, 5, 6, 7]);
  // The unknown id 99 is skipped, and 5 and 7, which the order doesn't mention, follow in their
  // own order.
  expect(ids([6, 99, 1])).toEqual([6, 1, 5, 7]);
  // Product 1 itself disappears if a stored order leaves it out, while concessions that are left
  // out are still added.
  expect(ids([6])).toEqual([6, 5, 7]);
  expect(getPriceOptions(undefined)).toEqual([]);
});

it("clears the fields that another type of product doesn't use", () => {
  // Sets fields that different types clear. resetUnusedFields returns a copy, so each check below
  // can start from this same product.
  const before = product({
    treasurerProduct: true,
    requiredByTeams: true,
    canDefer: true,
    contactLabelIds: [3],
    concessionaryProducts: [{ ...student(5, 4), treasurerProduct: true }],
  });
  expect(resetUnusedFields(before, 'membership')).toMatchObject({ treasurerProduct: true, canDefer: false });
  expect(resetUnusedFields(before, 'ticket')).toMatchObject({
    contactLabelIds: [],
    canDefer: true,
    concessionaryProducts: [{ treasurerProduct: false }],
  });
  expect(resetUnusedFields(before, 'pass')).toMatchObject({ requiredByTeams: false });
  expect(resetUnusedFields(before, 'fine')).toMatchObject({
    concessionaryProducts: [],
    requiredByTeams: false,
  });
  // A count of 0 reaches the concession as 1, together with the product's canDefer.
  expect(
    copyPaymentTermsToConcessions({ ...before, instalmentCount: 0 }).concessionaryProducts,
  ).toMatchObject([{ instalmentCount: 1, canDefer: true }]);
});

it('keeps the cash price of a concession that nobody has changed', () => {
  const entry = { ...student(5, 4), costCash: 3 };
  const sold = product({ cost: 8, costCash: 6, concessionaryProducts: [entry] });
  // The card price wasn't edited, so the cash price of 3 stays and doesn't become 4.
  expect(toConcession(toConcessionRow(entry, sold), sold, [])).toMatchObject({ cost: 4, costCash: 3 });
  const same = product({ cost: 8, costCash: 8 });
  const row = { ...createConcessionRow('Child', same), cost: '5' };
  expect(toConcession(row, same, [])).toMatchObject({ cost: 5, costCash: 5 });
  // A cash price that somebody has typed no longer follows the card price.
  const cheaper = { ...row, ...addMatchingCashPrices(createConcessionRow('Child', same), { cost: '4' }) };
  expect(cheaper.costCash).toBe('4');
  // Here the cash price of 3 already differs from the card price of 4, so only the card price
  // changes.
  expect(addMatchingCashPrices({ ...cheaper, costCash: '3' }, { cost: '5' })).toEqual({ cost: '5' });
  // The last argument keeps the typed cash price, although the product itself has equal prices.
  expect(toConcession({ ...cheaper, costCash: '3' }, same, [], true)).toMatchObject({ cost: 4, costCash: 3 });
});

// The concession costs 20 + 2 * 20.1 = 60.2 in total, which each new plan must keep. With 100 and
// 20, the later payment is 60.2 * 20 / 120 = 10.03 and the first takes the remaining 50.17. Yen
// instalments are rounded to 15, which leaves 60.2 - 3 * 15 = 15.2 for the first.
it.each([
  ['one payment', {}, [60.2, 0]],
  ['four instalments', { cost: 30, instalmentCount: 4, instalmentCost: 30 }, [15.05, 15.05]],
  ['a first one of its own', { cost: 100, instalmentCount: 2, instalmentCost: 20 }, [50.17, 10.03]],
  ['yen', { cost: 40, instalmentCount: 4, instalmentCost: 40, currency: 'jpy' }, [15.2, 15]],
] as const)('keeps the total of a concession with %s', (_, fields, [cost, instalmentCost]) => {
  const plan = product({ cost: 40, instalmentCount: 3, instalmentCost: 40 });
  const rows = [{ ...student(5, 20), instalmentCost: 20.1 }];
  const [row] = adaptConcessionsToPlan(rows, plan, product({ cost: 120, ...fields }));
  expect(row).toMatchObject({ cost, instalmentCost, costCash: cost, instalmentCostCash: instalmentCost });
  // Concessions only change with the number of instalments.
  expect(adaptConcessionsToPlan(rows, plan, { ...plan, cost: 50 })).toEqual(rows);
});

it('gives sizes of merchandise the new price of the product, unless they had a price of their own', () => {
  // The first size costs the same as the product and follows it to 35. The second has its own
  // price of 40 and keeps it.
  const sizes = [student(5, 32), student(6, 40)];
  const hoodie = product({ cost: 32, costCash: 32, productType: { key: 'fixed' } as never });
  const prices = (newPrice: Partial<Product>) =>
    adaptConcessionsToPlan(sizes, hoodie, { ...hoodie, ...newPrice }).map(({ cost, costCash }) => [
      cost,
      costCash,
    ]);
  expect(prices({ cost: 35, costCash: 35 })).toEqual([
    [35, 35],
    [40, 40],
  ]);
  // With another type, an equal price isn't taken as a link to the product, so the concessions
  // stay unchanged.
  const membership = { ...hoodie, productType: { key: 'membership' } as never };
  expect(adaptConcessionsToPlan(sizes, membership, { ...membership, cost: 35 })).toEqual(sizes);
});

it('keeps the total of a membership that is paid at once, and of one that is paid in instalments again', () => {
  const price = { cost: 60, costCash: 60, instalmentCost: 60, instalmentCostCash: 60 };
  const plan = product({ ...price, instalmentCount: 3 });
  // The second argument is the old number of payments, and the new number comes from the third.
  // Three payments of 60 become one of 180.
  const once = adaptPriceToPlan(plan, 3, { ...plan, instalmentCount: 1 });
  expect(once).toMatchObject({ cost: 180, costCash: 180, instalmentCost: 0 });
  // The way back divides 180 by 3, so switching to a single payment and back loses nothing.
  expect(adaptPriceToPlan(once, 1, plan)).toMatchObject({ cost: 60, instalmentCost: 60 });
});
