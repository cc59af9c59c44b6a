import { isExistingEvent } from '@common/events';
import { defineRecordAccess } from '../record-access';
import { calendarOf } from './state';
import { EventView } from './view';

/**
 * Finds the event that a request names. With "manage", it also checks that the person manages the event. To check other
 * rights, use `EventView`.
 */
export const event = defineRecordAccess(
  'event',
  ({ world, club }, eventFixtureId) => calendarOf(world, club).events.get(eventFixtureId),
  (session, storedEvent) => !session.member.waiting && new EventView(session).canSee(storedEvent),
  {
    manage: [
      (session, storedEvent) => isExistingEvent(storedEvent) && new EventView(session).canManage(storedEvent),
      'Only managers of the team can do this',
    ],
  },
);

export const venue = defineRecordAccess(
  'venue',
  ({ world, club }, addressId) => calendarOf(world, club).venues.get(addressId),
  () => true,
);

/** Finds the league or cup that a request names. With "manage", it also checks that the person may change it. */
export const competition = defineRecordAccess(
  'competition',
  ({ world, club }, competitionId) => calendarOf(world, club).competitions.get(competitionId),
  () => true,
  {
    manage: [
      (session, { competitionLabels = [] }) => {
        const teamIds = competitionLabels.map(({ contactLabelId }) => contactLabelId);
        return new EventView(session).canManageTeams(teamIds, 'Fixture');
      },
      'Only managers of the teams can do this',
    ],
  },
);
