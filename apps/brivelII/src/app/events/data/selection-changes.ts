import type {
  SelectionChange,
  SelectionChangeSet,
  SelectionUpdate,
} from '@app/shared/data/selection-changes';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { newcomer, putUser } from './invited';

/** What a person's place in some events shall become, before it is saved. */
export interface PendingContactUpdates {
  contact: Contact;
  updates: SelectionUpdate[];
}

/** What somebody needs no more whose place in an event is taken back before it was ever saved. */
const undone: Partial<Record<SelectionUpdate['action'], SelectionUpdate['action'][]>> = {
  unselected: ['selected', 'positionChange'],
  removeFrom: ['selected', 'positionChange', 'added', 'makeAvailable'],
};

/** Adds what was confirmed for a person to what waits already. Of two positions in one event the later holds. */
export function addPending(
  pending: readonly PendingContactUpdates[],
  contact: Contact,
  set: SelectionChangeSet,
): PendingContactUpdates[] {
  const lists: (SelectionChange[] | undefined)[] = Object.values(set);
  const added = lists.flatMap((changes) => changes?.map(({ update }) => update) ?? []);
  if (!added.length) return [...pending];

  const isSame = (one: PendingContactUpdates) => one.contact.userAccountId === contact.userAccountId;
  const before = pending.find(isSame)?.updates ?? [];
  const isReplaced = (update: SelectionUpdate) =>
    added.some(
      ({ action, eventFixtureId }) =>
        eventFixtureId === update.eventFixtureId &&
        [action, ...(undone[action] ?? [])].includes(update.action),
    );
  const updates = [...before.filter((update) => !isReplaced(update)), ...added].sort(
    (a, b) => a.timeStamp - b.timeStamp,
  );
  const entry = { contact, updates };
  return before.length ? pending.map((one) => (isSame(one) ? entry : one)) : [...pending, entry];
}

/** The invited people of an event as they will be once all is saved. */
export function withPending(
  users: readonly EventUser[],
  pending: readonly PendingContactUpdates[],
  eventFixtureId: number,
): EventUser[] {
  const updates = pending
    .flatMap((one) => one.updates)
    .filter((update) => update.eventFixtureId === eventFixtureId)
    .sort((a, b) => a.timeStamp - b.timeStamp);
  return updates.reduce<EventUser[]>(
    (before, update) => {
      const { userAccountId, action } = update;
      if (action === 'removeFrom') return before.filter((user) => user.userAccountId !== userAccountId);
      const known = before.find((user) => user.userAccountId === userAccountId);
      // Nobody is invited by being left out.
      if (!known && action === 'unselected') return before;
      return putUser(before, { ...(known ?? newcomer(eventFixtureId, userAccountId)), ...changed(update) });
    },
    [...users],
  );
}

/** Other matches to which somebody is moved no longer go. Of a training the places are its register of who was there. */
export const othersPicked = <Place extends { event: EventFixture }>(
  places: readonly Place[],
  { eventFixtureId }: EventFixture,
): Place[] =>
  places.filter(({ event }) => event.eventFixtureId !== eventFixtureId && event.eventType === 'Fixture');

function changed({ action, timeStamp, newPosition }: SelectionUpdate): Partial<EventUser> {
  if (action === 'selected') return { selected: timeStamp, draftSelection: -1 };
  if (action === 'unselected') return { selected: -1, draftSelection: -1 };
  if (action === 'makeAvailable') return { responseType: 'Yes' };
  return action === 'positionChange' ? { position: newPosition } : {};
}
