import { isExistingEvent } from '@common/events';
import { defineRecordAccess } from '../record-access';
import { calendarOf } from './state';
import { EventView } from './view';

/** Opens an event for reading, or for its managers. Handlers that need more use `EventView`. */
export const event = defineRecordAccess(
  'event',
  ({ world, club }, id) => calendarOf(world, club).events.get(id),
  (session, found) => !session.member.waiting && new EventView(session).canSee(found),
  {
    manage: [
      (session, found) => isExistingEvent(found) && new EventView(session).canManage(found),
      'Only managers of the team can do this',
    ],
  },
);

export const venue = defineRecordAccess(
  'venue',
  ({ world, club }, id) => calendarOf(world, club).venues.get(id),
  () => true,
);

/** Opens a league or cup. */
export const competition = defineRecordAccess(
  'competition',
  ({ world, club }, id) => calendarOf(world, club).competitions.get(id),
  () => true,
  {
    manage: [
      (session, { competitionLabels = [] }) =>
        new EventView(session).canManageTeams(
          competitionLabels.map(({ contactLabelId }) => contactLabelId),
          'Fixture',
        ),
      'Only managers of the teams can do this',
    ],
  },
);
