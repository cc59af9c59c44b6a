/*
 * Checks how unsaved selection changes are merged, dropped and applied to an event's invited
 * people. Most tests feed the result of one addPendingChanges call into the next, as successive
 * taps would, then read the list directly or through withPendingChanges. The time stamps are small
 * numbers that only set the order.
 */
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import { isSelected } from '@common/events';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { expect, it } from 'vitest';
import { addPendingChanges, matchesToLeave, withPendingChanges } from './selection-changes';

const contact = { userAccountId: 7 } as Contact;
const event = { eventFixtureId: 1 } as EventFixture;

/**
 * The defaults fit person 7 in event 1; fields in the last argument override them.
 */
const change = (
  action: SelectionUpdate['action'],
  timeStamp: number,
  more: Partial<SelectionUpdate> = {},
) => ({
  event,
  updateId: timeStamp,
  update: {
    userAccountId: 7,
    eventFixtureId: 1,
    eventTitle: '',
    actionCategory: 'selection' as const,
    action,
    timeStamp,
    ...more,
  },
});

it('shows a team with all unsaved changes, in the order in which they were made', () => {
  // The draft value 5 is there to show that selecting or unselecting resets it to -1.
  const invited = { userAccountId: 7, eventFixtureId: 1, selected: -1, draftSelection: 5 } as EventUser;
  const picked = addPendingChanges([], contact, { selectedFor: [change('selected', 20)] });
  // Added second but stamped 19, so it sorts before the selection at 20. Neither makes the other
  // obsolete, so both remain.
  const placed = addPendingChanges(picked, contact, {
    positionChange: [change('positionChange', 19, { newPosition: 'Wing' })],
  });
  expect(placed).toHaveLength(1);
  // With an empty list, the position change creates the person first, and the selection then
  // updates that same entry.
  for (const users of [[invited], []]) {
    const [player] = withPendingChanges(users, placed, 1);
    expect([isSelected(player), player?.position, player?.draftSelection]).toEqual([true, 'Wing', -1]);
  }
  // Both updates belong to event 1, so event 2 keeps its people unchanged.
  expect(withPendingChanges([invited], placed, 2)).toEqual([invited]);

  const left = addPendingChanges(placed, contact, { unselected: [change('unselected', 30)] });
  expect(withPendingChanges([invited], left, 1)).toMatchObject([{ selected: -1, draftSelection: -1 }]);
  // A removal doesn't make the earlier "unselected" obsolete. Both are applied, at 30 and then 40,
  // and the last one takes the person off the list.
  const gone = addPendingChanges(left, contact, { removals: [change('removeFrom', 40)] });
  expect(withPendingChanges([invited], gone, 1)).toEqual([]);
});

it('doesn’t invite people whose selection was undone before it was saved', () => {
  const picked = addPendingChanges([], contact, { selectedFor: [change('selected', 1)] });
  const left = addPendingChanges(picked, contact, { unselected: [change('unselected', 2)] });
  // If "selected" were still pending, applying it would add the person to the empty list.
  // "unselected" alone leaves it empty.
  expect(withPendingChanges([], left, 1)).toEqual([]);
  expect(left.flatMap(({ updates }) => updates.map(({ action }) => action))).toEqual(['unselected']);
  const asked = addPendingChanges([], contact, { addedTo: [change('added', 1)] });
  const gone = addPendingChanges(asked, contact, { removals: [change('removeFrom', 2)] });
  expect(gone.flatMap(({ updates }) => updates.map(({ action }) => action))).toEqual(['removeFrom']);
});

it('keeps only the last of several positions', () => {
  const first = addPendingChanges([], contact, {
    positionChange: [change('positionChange', 1, { newPosition: 'A' })],
  });
  const last = addPendingChanges(first, contact, {
    positionChange: [change('positionChange', 2, { newPosition: 'B' })],
  });
  // Both changes have the same action and event, so the newer one displaces the older, and A is
  // never applied.
  expect(last.flatMap(({ updates }) => updates.map(({ newPosition }) => newPosition))).toEqual(['B']);
});

it('removes people who are moved to a match from other matches, but not from trainings', () => {
  const place = (eventFixtureId: number, eventType: EventFixture['eventType']) => ({
    event: { eventFixtureId, eventType } as EventFixture,
  });
  const [morning, first, second] = [place(1, 'Training'), place(2, 'Fixture'), place(3, 'Fixture')];
  // The training is left out by its type and match 3 by its own id, which leaves match 2.
  expect(matchesToLeave([morning, first, second], second.event)).toEqual([first]);
});
