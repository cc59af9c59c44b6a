/*
 * Checks how payments, the viewer's own place and selections in other events are put on invited
 * people, and whom members can ask about an event. The payment tests go through `usersWith`, which
 * completes partial invoices and always returns the parent first and the child second, so the
 * expected arrays go by position. The other tests call the functions directly with plain objects
 * cast to the wire types, which hold just the fields that matter there.
 */
import { labelsById } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import type { Invoice } from '@common/wire/payments/invoices';
import { expect, it } from 'vitest';
import { isContactPerson, uninvitedManagers, withInvited, withPayments } from './invited';

const [parent, child] = [1, 2];

interface Invoices {
  paid?: Partial<Invoice>[];
  owing?: Partial<Invoice>[];
}

/**
 * An invoice belongs to the parent unless its own fields, spread last, say otherwise. So `{}`
 * stands for an invoice with which the parent is charged for their own place.
 */
function usersWith({ paid = [], owing = [] }: Invoices) {
  const users = [parent, child].map((userAccountId) => ({ userAccountId }) as EventUser);
  const whole = (invoices: Partial<Invoice>[]) =>
    invoices.map(
      (invoice) =>
        ({
          userAccountId: parent,
          creatorId: parent,
          invoiceProducts: [],
          stripeInvoiceItems: [],
          ...invoice,
        }) as unknown as Invoice,
    );
  // The lists of ids can stay empty, because `withPayments` reads only the invoices.
  const summary = { paidUserAccountIds: [], owingUserAccountIds: [] };
  return withPayments(users, { ...summary, paidInvoices: whole(paid), owingInvoices: whole(owing) });
}

const paymentsOf = (invoices: Invoices) => usersWith(invoices).map((user) => user.paid);

/**
 * The invoice still belongs to the parent. Only its item names the child.
 */
const forChild = { stripeInvoiceItems: [{ userAccountId: child }] as Invoice['stripeInvoiceItems'] };

it('assigns what a parent pays for a child to the child', () => {
  expect(paymentsOf({ paid: [{ ...forChild, paidTimestamp: 5 }] })).toEqual([undefined, 5]);
  // 0 means charged but not yet paid, while `undefined` means that no invoice covers the person.
  expect(paymentsOf({ owing: [forChild] })).toEqual([undefined, 0]);
});

it('doesn’t take a guest’s ticket for that of the person who has bought it', () => {
  // A guest has no account, so the item has the id 0 and the name comes from `notes`.
  const forGuest = {
    stripeInvoiceItems: [{ userAccountId: 0, notes: 'Ada' }] as Invoice['stripeInvoiceItems'],
  };
  expect(paymentsOf({ paid: [{ ...forGuest, paidTimestamp: 5 }] })[0]).toBeUndefined();
  // The parent's own open invoice decides here: 0, not the 5 from the guest's ticket.
  expect(paymentsOf({ paid: [{ ...forGuest, paidTimestamp: 5 }], owing: [{}] })[0]).toBe(0);
  // The same ticket is also among the open invoices, but guests are read from the paid ones alone,
  // so Ada appears once, under the person who paid.
  const paidGuests = usersWith({ paid: [forGuest], owing: [forGuest] }).map((user) => user.paidGuests);
  expect(paidGuests).toEqual([['Ada'], []]);
});

it('counts what was paid or is being collected, but no refunds and fines', () => {
  const fine = [{ stripeProductTypeId: ProductType.Fine }] as Invoice['invoiceProducts'];
  // Paid invoices are looked up before open ones, so the open invoice doesn't turn the 5 into 0.
  expect(paymentsOf({ paid: [{ paidTimestamp: 5 }], owing: [{}] })[0]).toBe(5);
  // A payment that is being collected has no `paidTimestamp` yet, so `createdTimestamp` takes its
  // place.
  expect(paymentsOf({ owing: [{ goCardlessStatus: 'PENDING', createdTimestamp: 4 }] })[0]).toBe(4);
  // A refunded invoice is dropped completely, so the result is `undefined` and not 0.
  expect(paymentsOf({ paid: [{ paidTimestamp: 5, refundedTimestamp: 6 }] })[0]).toBeUndefined();
  expect(paymentsOf({ paid: [{ paidTimestamp: 5, invoiceProducts: fine }] })[0]).toBeUndefined();
});

it('removes the place of somebody who isn’t invited any more', () => {
  const [own, other] = [parent, child].map((userAccountId) => ({ userAccountId }) as EventUser);
  const event = { eventUserStatus: own } as EventFixture;
  expect(withInvited(event, [own!, other!], parent).eventUserStatus).toEqual(own);
  // The old place is still in `event`, but the new list decides, and the viewer isn't in it.
  expect(withInvited(event, [other!], parent).eventUserStatus).toBeNull();
});

it('keeps people’s other selections when somebody else changes the team', () => {
  const users = [parent, child].map((userAccountId) => ({ userAccountId }) as EventUser);
  const eventUsersData = {
    data: users,
    lastUpdated: 1,
    otherSelectionData: { [child]: ['Oxley @ 3:00 PM'] },
  };
  // The new list carries no `otherSelections`. They are filled in from the stored data by person,
  // and somebody without an entry there gets an empty list.
  const { data } = withInvited({ eventUsersData } as unknown as EventFixture, users, parent).eventUsersData!;
  expect(data.map(({ otherSelections }) => otherSelections)).toEqual([[], ['Oxley @ 3:00 PM']]);
});

// "Entrenadora" doesn't match the English role names, so only managing team 12 makes her a contact
// person. The captain manages nothing and is found by the role name.
it.each([
  ['Entrenadora', 12, true, true],
  ['Entrenadora', 13, true, false],
  ['Jugador', 12, false, false],
  ['Captain', 12, false, true],
])(
  'offers a %s of team %i, who manages it (%s), as a person to ask: %s',
  (name, contactLabelId, isManager, isFound) => {
    const addressLabels = [{ contactLabelId, deletedTimestamp: -1, clubRole: { name, isManager } }];
    const user = { roleInTeam: name, contact: { addressLabels } } as unknown as EventUser;
    expect(isContactPerson({ contactLabelIds: [12] }, user)).toBe(isFound);
  },
);

it('offers the section’s managers if the team has none, and administrators only if there is nobody else', () => {
  const [section, team] = [7, 12];
  const labels = labelsById([
    { contactLabelId: section, parentContactLabelId: 0, deletedDate: -1 },
    { contactLabelId: team, parentContactLabelId: section, deletedDate: -1 },
  ] as ContactLabel[]);
  // Label 0 gives a role without management, so the administrator is no manager of any team.
  const member = (userAccountId: number, contactLabelId: number, voucherAdministrator = false) => {
    const clubRole = { name: 'Manager', isManager: contactLabelId > 0 };
    const addressLabels = [{ contactLabelId, deletedTimestamp: -1, clubRole }];
    return { userAccountId, voucherAdministrator, addressLabels } as Contact;
  };
  const [administrator, head, other] = [member(1, 0, true), member(2, section), member(3, 99)];
  const event = { eventFixtureId: 5, eventType: 'Fixture', contactLabelIds: [team] } as EventFixture;
  const idsFrom = (members: Contact[]) =>
    uninvitedManagers(event, members, labels).map(({ userAccountId }) => userAccountId);
  // The administrator qualifies too, as the next check shows, but is left out while the section
  // has a manager.
  expect(idsFrom([administrator, head, other])).toEqual([head.userAccountId]);
  // Managing the unrelated label 99 doesn't help, even if nobody else is left.
  expect(idsFrom([administrator, other])).toEqual([administrator.userAccountId]);
});
