import { eventStart, isExistingEvent } from '@common/events';
import { DAY_MS } from '@common/time';
import type { Competition, CompetitionData, EventsMethods, EventVenue } from '@common/wire/events';
import { venueWriters } from '@common/writers';
import { isDeepStrictEqual } from 'node:util';
import { label } from '../contacts/record-access';
import { type HandlerRequest, type Handlers, refuseUnless, type Session } from '../handlers';
import { isMissingId } from '../record-access';
import type { World } from '../world';
import { allowedChanges } from '../writing';
import { nextEditedDate, pushChangedEvent } from './events';
import { competition as openCompetition, venue as openVenue } from './record-access';
import { calendarOf, findVenueByCheckInCode, notifyCalendarListeners } from './state';
import { EventView } from './view';

/** If a venue changes, invited people are told at once if their event is within this time. */
const SOON_MS = 7 * DAY_MS;
const FIRST_VENUE_ID = 5000;
/** The value of `deleted` for a venue that hasn’t been deleted. The app leaves the field out for such a venue. */
const NOT_DELETED = -1;

export const competitionHandlers: Handlers<EventsMethods> = {
  allCompetitions: (_, { world, club }) => ({
    competitions: [...calendarOf(world, club).competitions.values()],
  }),

  saveCompetition: (request, session) => {
    const { world, club } = session;
    const existing = isMissingId(request.competitionId)
      ? undefined
      : openCompetition(session, request.competitionId, 'manage');
    refuseUnless(!existing || existing.deletedTimestamp === -1, 'This competition has been deleted');

    const teamIds = request.contactLabelIds.map((id) => label(session, id, 'see').contactLabelId);
    refuseUnlessCanSetTeams(session, teamIds, existing);
    const { title, description, website, competitionData } = request;
    refuseUnless(title.trim(), 'A competition needs a name');

    const competition: Competition = {
      createdTimestamp: Date.now(),
      deletedTimestamp: -1,
      archiveSeasonId: 0,
      ...existing,
      title,
      description,
      website,
      competitionData: competitionData as CompetitionData,
      competitionId: existing?.competitionId ?? world.nextId('competition'),
      competitionLabels: teamIds.map((contactLabelId) => ({ contactLabelId })),
      editedTimestamp: Date.now(),
    };
    calendarOf(world, club).competitions.set(competition.competitionId, competition);
    return { competition };
  },

  deleteCompetition: ({ competitionId }, session) => {
    const existing = openCompetition(session, competitionId, 'manage');
    const competition = { ...existing, deletedTimestamp: Date.now(), editedTimestamp: Date.now() };
    calendarOf(session.world, session.club).competitions.set(existing.competitionId, competition);
    return { competition };
  },

  eventFixtureAddresses: (_, { world, club }) => ({
    eventAddresses: [...calendarOf(world, club).venues.values()],
  }),

  saveAddress: ({ address: requestedVenue }, session) => {
    const { world, club, clubRecord } = session;
    refuseUnless(canSaveVenues(session), 'Only managers can do this');

    const existing = isMissingId(requestedVenue.addressId)
      ? undefined
      : openVenue(session, requestedVenue.addressId, 'see');
    const changes = allowedVenueChanges(session, requestedVenue, existing);
    const venueName = changes.venueName ?? existing?.venueName ?? '';
    refuseUnless(venueName.trim(), 'A venue needs a name');
    const isCodeTaken = isUsedByOtherVenue(world, changes.kestroUrl ?? existing?.kestroUrl, existing);
    refuseUnless(!changes.kestroUrl || !isCodeTaken, 'Another venue has this link');

    const savedVenue: EventVenue = {
      deleted: NOT_DELETED,
      ...existing,
      ...changes,
      venueName,
      addressId: existing?.addressId ?? FIRST_VENUE_ID + world.nextId('venue'),
      addressBookId: clubRecord.addressBookId,
    };
    if (isCodeTaken) {
      // This venue was deleted and is now restored, but another venue has got its check-in code in the meantime.
      savedVenue.kestroUrl = '';
    }
    calendarOf(world, club).venues.set(savedVenue.addressId, savedVenue);

    // The app saves a venue’s position on the map as soon as somebody looks at an event there. This change is of no
    // interest to others.
    const isOnlyPosition = Object.keys(changes).every((name) => ['latitude', 'longitude'].includes(name));
    if (existing && !isOnlyPosition) {
      announceChangedVenue(session, savedVenue);
    }
    return { address: savedVenue };
  },
};

/** Refuses to add teams to a competition that the person doesn’t manage. */
function refuseUnlessCanSetTeams(
  session: Session,
  teamIds: readonly number[],
  existing: Competition | undefined,
): void {
  const previousTeamIds = existing?.competitionLabels?.map(({ contactLabelId }) => contactLabelId) ?? [];
  const addedTeamIds = teamIds.filter((id) => !previousTeamIds.includes(id));
  const needsTeam = !existing && !session.isAdministrator;
  refuseUnless(addedTeamIds.length || !needsTeam, 'A competition needs a team');

  const view = new EventView(session);
  const managesAddedTeams = addedTeamIds.every((id) => view.canManageTeams([id], 'Fixture'));
  refuseUnless(managesAddedTeams, 'Only managers of the teams can do this');
}

function canSaveVenues(session: Session): boolean {
  // Webmasters may save venues, too, because they show them on a map on the website.
  const isWebmaster = session.rights.canEditWebsite;
  return session.canPlanEvents || isVenueAdministrator(session) || isWebmaster;
}

const isVenueAdministrator = ({ rights }: Session): boolean =>
  rights.clubAdmin || rights.kestroOnly || rights.isSectionTreasurer;

/** Returns the fields in which a requested venue differs from the stored one. */
function findChangedFields(
  requestedVenue: HandlerRequest<'saveAddress'>['address'],
  existing: EventVenue | undefined,
): Partial<EventVenue> {
  const previousVenue: Partial<EventVenue> = { deleted: NOT_DELETED, ...existing };
  const changedFields = Object.entries({ deleted: NOT_DELETED, ...requestedVenue }).filter(
    ([name, value]) => !isDeepStrictEqual(value, previousVenue[name as keyof EventVenue]),
  );
  return Object.fromEntries(changedFields) as Partial<EventVenue>;
}

/** Returns the changed fields of a venue, and refuses changes that the person may not make. */
function allowedVenueChanges(
  session: Session,
  requestedVenue: HandlerRequest<'saveAddress'>['address'],
  existing: EventVenue | undefined,
): Partial<EventVenue> {
  const changedFields = findChangedFields(requestedVenue, existing);
  // If several events use this venue, ordinary managers can’t change its name or address.
  const isShared = !!existing && countEventsAt(session, existing) > 1;
  const hasCode = !!existing?.kestroUrl;
  const canManagersChangePlace = !hasCode && !isShared;
  const canChange = (fieldGroup: string) => {
    const isForManagers = fieldGroup === 'manager' || (fieldGroup === 'place' && canManagersChangePlace);
    return isForManagers || isVenueAdministrator(session);
  };
  const refusal =
    isShared && !hasCode
      ? 'Only administrators can change a venue that several events use'
      : 'Only administrators can change a venue with a check-in code';
  return allowedChanges(changedFields, venueWriters, canChange, refusal);
}

function countEventsAt({ world, club }: Session, { addressId }: EventVenue): number {
  const events = [...calendarOf(world, club).events.values()];
  return events.filter((event) => isExistingEvent(event) && event.locationAddress?.addressId === addressId)
    .length;
}

/** Whether another venue, in this club or any other, already has this check-in code. Deleted venues don’t count. */
function isUsedByOtherVenue(
  world: World,
  checkInCode: string | undefined,
  venue: EventVenue | undefined,
): boolean {
  const venueWithCode = findVenueByCheckInCode(world, checkInCode)?.venue;
  return !!venueWithCode && venueWithCode !== venue;
}

function announceChangedVenue(session: Session, venue: EventVenue): void {
  const isDeleted = (venue.deleted ?? NOT_DELETED) !== NOT_DELETED;
  if (!isDeleted) {
    updateEventsAtVenue(session, venue);
  }
  notifyCalendarListeners(session);
}

/**
 * Stores the changed venue in all events that take place there. Invited people are told at once if their event is
 * within a week.
 */
function updateEventsAtVenue(session: Session, venue: EventVenue): void {
  const view = new EventView(session);
  const { events } = view.calendar;
  const editedDate = nextEditedDate(view);
  for (const event of events.values()) {
    const isAtVenue = event.locationAddress?.addressId === venue.addressId;
    if (!isAtVenue || !isExistingEvent(event)) continue;

    const changedEvent = { ...event, locationAddress: venue, editedDate, changedDate: undefined };
    events.set(event.eventFixtureId, changedEvent);
    const isSoon = Math.abs(eventStart(event) - Date.now()) < SOON_MS;
    if (isSoon) {
      pushChangedEvent(view, session, changedEvent);
    }
  }
}
