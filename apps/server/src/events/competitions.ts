import { eventStart, isExistingEvent } from '@common/events';
import { DAY_MS } from '@common/time';
import type { Competition, CompetitionData, EventsMethods, EventVenue } from '@common/wire/events';
import { venueWriters } from '@common/writers';
import { isDeepStrictEqual } from 'node:util';
import { label } from '../contacts/record-access';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import { isMissingId } from '../record-access';
import { allowedChanges } from '../writing';
import { nextEditedDate, pushChangedEvent } from './events';
import { competition as competitionDoor, venue } from './record-access';
import { calendarOf, findVenueByCheckInCode, type StoredEvent } from './state';
import { EventView } from './view';

const SOON = 7 * DAY_MS;

/** Updates all events at a venue that has changed. People are told at once about events within a week. */
function moveEvents(session: Session, locationAddress: EventVenue): void {
  const view = new EventView(session);
  const editedDate = nextEditedDate(view);
  for (const event of view.calendar.events.values()) {
    if (event.locationAddress?.addressId !== locationAddress.addressId || !isExistingEvent(event)) continue;
    const moved = { ...event, locationAddress, editedDate, changedDate: undefined };
    view.calendar.events.set(event.eventFixtureId, moved);
    if (Math.abs(eventStart(event) - Date.now()) < SOON) {
      pushChangedEvent(view, session, moved);
    }
  }
}

export const competitionHandlers: Handlers<EventsMethods> = {
  allCompetitions: (_, { world, club }) => ({
    competitions: [...calendarOf(world, club).competitions.values()],
  }),

  saveCompetition: ({ competitionId, contactLabelIds: named, ...fields }, session) => {
    const { world, club } = session;
    const { competitions } = calendarOf(world, club);
    const known = isMissingId(competitionId) ? undefined : competitionDoor(session, competitionId, 'manage');
    refuseUnless(!known || known.deletedTimestamp === -1, 'This competition has been deleted');
    const view = new EventView(session);
    const before = known?.competitionLabels?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const contactLabelIds = named.map((one) => label(session, one, 'see').contactLabelId);
    const added = contactLabelIds.filter((one) => !before.includes(one));
    const mayAdd = added.every((one) => view.canManageTeams([one], 'Fixture'));
    refuseUnless(known || added.length || session.isAdministrator, 'A competition needs a team');
    refuseUnless(mayAdd, 'Only managers of the teams can do this');
    const { title, description, website, competitionData } = fields;
    refuseUnless(title.trim(), 'A competition needs a name');
    const id = known?.competitionId ?? world.nextId('competition');
    const competition: Competition = {
      createdTimestamp: Date.now(),
      deletedTimestamp: -1,
      archiveSeasonId: 0,
      ...known,
      title,
      description,
      website,
      competitionData: competitionData as CompetitionData,
      competitionId: id,
      competitionLabels: contactLabelIds.map((contactLabelId) => ({ contactLabelId })),
      editedTimestamp: Date.now(),
    };
    competitions.set(id, competition);
    return { competition };
  },

  deleteCompetition: ({ competitionId }, session) => {
    const known = competitionDoor(session, competitionId, 'manage');
    const competition = { ...known, deletedTimestamp: Date.now(), editedTimestamp: Date.now() };
    calendarOf(session.world, session.club).competitions.set(known.competitionId, competition);
    return { competition };
  },

  eventFixtureAddresses: (_, { world, club }) => ({
    eventAddresses: [...calendarOf(world, club).venues.values()],
  }),

  saveAddress: ({ address: sent }, session) => {
    const { world, club, clubRecord, rights } = session;
    const keepsCodes = rights.clubAdmin || rights.kestroOnly || rights.isSectionTreasurer;
    // Webmasters show the club’s venues on a map.
    const usesVenues = session.canPlanEvents || keepsCodes || rights.canEditWebsite;
    refuseUnless(usesVenues, 'Only managers can do this');
    const { venues, events } = calendarOf(world, club);
    const known = isMissingId(sent.addressId) ? undefined : venue(session, sent.addressId, 'see');
    // The app leaves out `deleted` for venues that weren’t deleted.
    const live = { deleted: -1 };
    const before: Partial<EventVenue> = { ...live, ...known };
    const changes = Object.entries({ ...live, ...sent }).filter(
      ([name, value]) => !isDeepStrictEqual(value, before[name as keyof EventVenue]),
    );
    const isThere = (event: StoredEvent) =>
      isExistingEvent(event) && event.locationAddress?.addressId === known?.addressId;
    // Other events may use this venue, too. Then ordinary managers can’t change its name or address.
    const isShared = !!known && [...events.values()].filter(isThere).length > 1;
    const address = allowedChanges(
      Object.fromEntries(changes) as Partial<EventVenue>,
      venueWriters,
      (who) => keepsCodes || who === 'manager' || (who === 'place' && !known?.kestroUrl && !isShared),
      known?.kestroUrl || !isShared
        ? 'Only administrators can change a venue with a check-in code'
        : 'Only administrators can change a venue that several events use',
    );
    const venueName = address.venueName ?? known?.venueName ?? '';
    refuseUnless(venueName.trim(), 'A venue needs a name');
    const kestroUrl = address.kestroUrl ?? known?.kestroUrl;
    const holder = findVenueByCheckInCode(world, kestroUrl)?.venue;
    // Each check-in code belongs to one venue, in all clubs. The code of a deleted venue can be used again.
    const isTaken = !!holder && holder !== known;
    refuseUnless(!address.kestroUrl || !isTaken, 'Another venue has this link');
    const addressId = known?.addressId ?? 5000 + world.nextId('venue');
    const saved: EventVenue = {
      ...before,
      ...address,
      venueName,
      addressId,
      addressBookId: clubRecord.addressBookId,
      // If this venue was deleted and is now restored, another venue may be using its code by now.
      ...(isTaken && { kestroUrl: '' }),
    };
    venues.set(addressId, saved);
    // The app stores a venue’s position on the map when somebody looks at an event. Other people don’t need to know.
    const isNews = Object.keys(address).some((name) => !['latitude', 'longitude'].includes(name));
    if (known && isNews) {
      if ((saved.deleted ?? -1) === -1) {
        moveEvents(session, saved);
      }
      for (const follow of world.calendarListeners) {
        follow(club);
      }
    }
    return { address: saved };
  },
};
