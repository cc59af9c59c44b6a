import { membersCenterColumns } from '@app/payments/invoices/data/centre-columns';
import type { TableMember } from '@app/payments/invoices/data/centre-member';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Invoice, InvoiceProduct } from '@common/wire/payments/invoices';
import type { RegistrationOption } from '@common/wire/registration';
import { expect, it } from 'vitest';
import { formatAppVersions } from './app-versions';
import { availableTemplateFields, type OrderedField, profileFields, questionFields } from './report-columns';
import {
  groupNames,
  invoiceValue,
  membershipData,
  overdueAmount,
  printedAnswer,
  profileValue,
} from './report-values';

/**
 * Keeps the raw time in the output, so an expected text shows which timestamp was formatted.
 */
const formatDay = (time: number) => `day ${time}`;

it('offers the columns of the table, and additional ones for groups and guardians', () => {
  const labels = profileFields(membersCenterColumns(), false).map(({ label }) => label);
  // The position counts as well as the names: a column added among the first five shifts this
  // slice and fails the test.
  expect(labels.slice(5, 11)).toEqual([
    'teams',
    'registrationGroup',
    'trainingGroups',
    'clubSection',
    'actualTeam',
    'seasonOptIn',
  ]);
  expect(labels).not.toContain('ehCovid');
  expect(labels.slice(-3)).toEqual(['guardian2Email', 'notes', 'brivelmail']);
});

it('keeps the columns of a template that still exist, in the same order', () => {
  const question = (registrationOptionId: number, title: string, description = '') =>
    ({
      registrationOptionId,
      title,
      description,
      tag: '',
      type: 'TEXT',
      clubOption: { deleted: -1, isLive: true },
    }) as never;
  // Both questions have the same title, so only their ids can tell them apart.
  const offered = questionFields([question(1, 'School today'), question(2, 'School today')], 'registration');
  // The saved label differs from the current title on purpose. The field must be found by its id
  // and then show the title of today.
  const field = (id: number): OrderedField => ({
    type: 'registration',
    label: 'School',
    data: { registrationOptionId: id },
  });
  // Id 9 is no longer offered and drops out, while 2 stays before 1 as in the template, not as in
  // the offered list.
  const found = availableTemplateFields({ title: '', orderedFields: [2, 9, 1].map(field) }, offered);
  expect(found.map(({ label, data }) => [label, data?.registrationOptionId])).toEqual([
    ['School today', 2],
    ['School today', 1],
  ]);
  // Without a title, the label comes from the description, with its HTML tags removed.
  const [rules] = questionFields([question(3, '', '<p>I keep the rules</p>')], 'registration');
  expect(rules?.label).toBe('I keep the rules');
});

/**
 * An unpaid invoice of 40 by default, where -1 means that it was neither paid nor refunded. Each
 * test overrides just the fields it is about.
 */
const invoice = (fields: Partial<Invoice>) =>
  ({
    amount: 40,
    paidTimestamp: -1,
    refundedTimestamp: -1,
    createdTimestamp: 1,
    invoiceProducts: [],
    ...fields,
  }) as unknown as Invoice;

it('adds up a member’s memberships and overdue payments', () => {
  const paid = invoice({ paidTimestamp: 5, paymentType: 'STRIPE' });
  // The cash price of 10 applies here instead of 12, so the amount due below is 40 + 10 = 50,
  // while only the first invoice counts as paid.
  const cash = invoice({ amount: 12, amountCash: 10, paymentType: 'CASH' });
  expect(membershipData([paid, cash], formatDay)).toMatchObject({
    status: 'Paid',
    paymentMethod: 'STRIPE',
    amountPaid: 40,
    amountDue: 50,
  });
  // There is no payment type here, so the method has to follow from the GoCardless status.
  const pending = invoice({ goCardlessStatus: 'PENDING', paymentDueTimestamp: 1 });
  expect(membershipData([pending], formatDay)).toMatchObject({
    status: 'Pending',
    paymentMethod: 'GOCARDLESS',
  });
  const credit = { stripeProductTypeId: ProductType.Credit } as InvoiceProduct;
  const late = [{}, { amount: 0, amountCash: 5 }, { invoiceProducts: [credit] }];
  const invoices = [pending, ...late.map((one) => invoice({ ...one, paymentDueTimestamp: 1 }))];
  // Three invoices of 40 were due at 1, but 45 has room for only one of them plus the cash amount
  // of 5: the pending one and the one with a credit product don't count. The invoice due at 9 is
  // still in the future at time 5.
  expect(overdueAmount([...invoices, invoice({ paymentDueTimestamp: 9 })], 5)).toBe(45);
});

it('shows the total amount of an invoice, and who has paid it', () => {
  const people = { 7: 'Sami', 8: 'Noor' } as Record<number, string>;
  const findMember = (id: number) => ({ firstName: people[id], lastName: 'Haddad' }) as Contact;
  // Hides the helper of the same name above, because this test needs a plain object to which the
  // payer is added.
  const invoice = { userAccountId: 7, amount: 20, amountCash: 18, paymentType: 'CASH', partPaid: 12 };
  const value = (key: string, paidById?: number) =>
    invoiceValue(key, { ...invoice, paidById } as Invoice, {
      findMember,
      formatDay: String,
      translate: String,
    });
  // The total is the cash amount of 18 plus the 12 already paid in part. The amount of 20 isn't
  // used for a cash payment.
  expect(value('amount')).toBe('30.00');
  expect(value('paymentMethod')).toBe('payments.types.CASH');
  // Without a separate payer, the invoice's own member 7 is named.
  expect([value('paidBy'), value('paidBy', 8)]).toEqual(['Sami Haddad', 'Noor Haddad']);
});

it('names the person who signed a declaration for a child', () => {
  // Dependants are stored by address book id and then by the child's id, so the relationship to
  // child 2 is found under 7 and 2.
  const parent = {
    userAccountId: 1,
    firstName: 'Noor',
    lastName: 'Haddad',
    dependants: { 7: { 2: { userAccountId: 2, relationshipType: 'Mother' } } },
  } as unknown as Contact;
  const findMember = (id: number) => (id === 1 ? parent : undefined);
  const tools = { addressBookId: 7, formatDay, findMember, formatYesOrNo: String };
  const declared = (userAccountId: number, answer: object) =>
    printedAnswer(
      { type: 'DECLARATION' } as RegistrationOption,
      { booleanValue: true, ...answer } as never,
      { userAccountId },
      tools,
    );
  expect(declared(2, { userValue: 1, answered: 3 })).toBe('Noor Haddad (Mother), day 3');
  // Someone who signs for themselves gets no relationship after their name.
  expect(declared(1, { userValue: 1, answered: 3 })).toBe('Noor Haddad, day 3');
  // An unknown signer leaves the cell empty, and so does a declaration that wasn't accepted, as
  // the next case shows.
  expect(declared(2, { userValue: 9 })).toBe('');
  expect(declared(2, { booleanValue: false, userValue: 0, answered: 3 })).toBe('');
});

// A text that only repeats "No" isn't printed twice, and a text without a yes or no stands alone.
// For a text question, true still prints "Yes", but false prints nothing.
it.each([
  ['BOOLEAN', { booleanValue: false, textValue: 'No' }, 'No'],
  ['BOOLEAN', { booleanValue: true, textValue: 'Nut allergy' }, 'Yes: Nut allergy'],
  ['BOOLEAN', { textValue: 'Nut allergy' }, 'Nut allergy'],
  ['TEXT', { booleanValue: true }, 'Yes'],
  ['TEXT', { booleanValue: false }, ''],
])('shows medical answers even if the type of the question has changed: %s %o', (type, answer, printed) => {
  const tools = {
    addressBookId: 7,
    formatDay,
    findMember: () => undefined,
    formatYesOrNo: (is: boolean) => (is ? 'Yes' : 'No'),
  };
  const question = { type, medicalData: true } as RegistrationOption;
  expect(printedAnswer(question, { userAccountId: 2, ...answer }, { userAccountId: 2 }, tools)).toBe(printed);
});

it('lists only relatives who are guardians of the child', () => {
  const relative = (userAccountId: number, firstName: string) => ({
    userAccountId,
    firstName,
    lastName: 'Vega',
  });
  // Pablo is listed first but isn't a guardian in address book 7. So Ana moves up to the first
  // guardian column and the second stays empty, while the family column names both.
  const child = {
    userAccountId: 3,
    addressBookId: 7,
    dependantsList: [],
    guardians: { 7: { 1: { guardian: false }, 2: { guardian: true } } },
    guardiansList: [relative(1, 'Pablo'), relative(2, 'Ana')],
  } as unknown as TableMember;
  const tools = { formatYesOrNo: String, translate: String, labels: new Map(), seasonId: 0, formatDay };
  const names = ['guardian1Name', 'guardian2Name', 'family'].map((key) => profileValue(key, child, tools));
  expect(names).toEqual(['Ana Vega', '', 'Pablo Vega, Ana Vega']);
});

it('distinguishes teams, training groups and sections', () => {
  const label = (contactLabelId: number, name: string, fields: Partial<ContactLabel> = {}) =>
    [
      contactLabelId,
      { contactLabelId, name, parentSectionContactLabelId: 1, ...fields } as ContactLabel,
    ] as const;
  // Otters is a team, Keepers is neither team nor section, and both belong to the section Juniors
  // through their parent id.
  const labels = new Map([
    label(1, 'Juniors', { displayAddressBook: true }),
    label(2, 'Otters', { displayTeam: true }),
    label(3, 'Keepers'),
  ]);
  const place = (contactLabelId: number, isPlayer: boolean) => ({
    contactLabelId,
    deletedTimestamp: -1,
    clubRole: { isPlayer, isManager: false },
  });
  // Two roles in Otters must give its name once. The member has no role in Juniors itself, so the
  // section can only come from the parent of the other groups.
  const member = { addressLabels: [place(2, true), place(3, false), place(2, false)] } as unknown as Contact;
  const named = (['actualTeam', 'trainingGroups', 'clubSection'] as const).map((kind) =>
    groupNames(member, kind, labels),
  );
  expect(named).toEqual(['Otters', 'Keepers', 'Juniors']);
});

// The web version is left out, and a device name such as "Pixel 8" is reported as Drd. With no
// versions at all, the text is "N/A".
it.each([
  [{ iPhone: '3.1.0', web: '3.2.0', 'Pixel 8': '3.0.12' }, 'iOS: 3.1.0, Drd: 3.0.12'],
  [{}, 'N/A'],
])('shows the versions of the app in %j', (versions, told) => {
  expect(formatAppVersions(versions)).toBe(told);
});
