/*
 * Small builders create families and events with just the fields that the grouping reads, and cast
 * them to the full types. One test follows a family through two clubs, and the other compares what
 * three viewers see of the same draft.
 */
import type { FamilyEvent, MiniUser } from '@common/wire/home';
import type { ClubRecord } from '@common/wire/session';
import { expect, it } from 'vitest';
import { eventsByClub } from './club-events';

const clubs = [{ addressBookId: 1 }, { addressBookId: 2 }] as ClubRecord[];
/**
 * A label with the default of -1 counts as live. The former player below gets 5 instead, so being
 * a player no longer counts for that person.
 */
const person = (userAccountId: number, addressBookId: number, isPlayer: boolean, deletedTimestamp = -1) =>
  ({
    userAccountId,
    addressBookId,
    addressLabels: [{ deletedTimestamp, clubRole: { isPlayer, isManager: false } }],
  }) as MiniUser;
const draft = { contactLabelIds: [4], publishOptions: { draftEvent: true } };
/**
 * The extra fields are spread last, so they can replace defaults such as matchTime and
 * deletedDate.
 */
const event = (eventFixtureId: number, of: MiniUser, startDate: number, more = {}) =>
  ({
    eventFixtureId,
    startDate,
    matchTime: 0,
    deletedDate: -1,
    addressBookId: of.addressBookId,
    eventUser: { userAccountId: of.userAccountId },
    ...more,
  }) as FamilyEvent;

it("sorts a family's next events by club, person and time", () => {
  const [me, child] = [person(7, 1, true), person(8, 1, false)];
  const [onlyParent, former] = [person(7, 2, false), person(7, 2, true, 5)];
  // Event 2 has the later startDate, but its matchTime of 200 puts it before event 1 at 300. Event
  // 4 is dropped because it has a deletion date, and event 5 because nobody in the family has
  // account 9.
  const events = [
    event(1, me, 300),
    event(2, me, 500, { matchTime: 200 }),
    event(3, child, 100),
    event(4, me, 50, { deletedDate: 9 }),
    event(5, person(9, 1, true), 60),
  ];
  const byClub = eventsByClub(clubs, { miniUsers: [me, child, onlyParent, former], events }, me);
  const ids = (addressBookId: number) =>
    byClub
      .get(addressBookId)
      ?.map((entry) => [
        entry.person.userAccountId,
        ...entry.events.map(({ eventFixtureId }) => eventFixtureId),
      ]);
  expect(ids(1)).toEqual([
    [7, 2, 1],
    [8, 3],
  ]);
  // If the person neither plays nor manages in a club, only the events of their dependants appear.
  expect(ids(2)).toEqual([]);
});

it('shows drafts only to managers of the team and administrators', () => {
  const player = person(7, 1, true);
  const place = { contactLabel: { contactLabelId: 4 }, clubRole: { isPlayer: false, isManager: true } };
  // This label replaces the player's own and carries the team 4 that the draft names. The plain
  // player's label has no contactLabel, which works because the team is only read for managers.
  const coach = { ...player, addressLabels: [{ ...place, deletedTimestamp: -1 }] } as unknown as MiniUser;
  const count = (who: MiniUser, voucherAdmin = false) =>
    eventsByClub(
      [{ addressBookId: 1, voucherAdmin } as ClubRecord],
      { miniUsers: [who], events: [event(1, who, 100, draft)] },
      who,
    ).get(1)?.[0]?.events.length;
  // The third viewer manages nothing and sees the draft through the club's voucherAdmin alone.
  expect([count(player), count(coach), count(player, true)]).toEqual([0, 1, 1]);
});
