import {
  freePlacesLeft,
  isExistingEvent,
  isInvitedRole,
  isNewMemberGroup,
  isSelected,
  isUpcoming,
  isVisibleToInvitees,
} from '@common/events';
import { canManageAllEvents, canSeeAllFixtures } from '@common/rights';
import type { ServerOnly } from '@common/visibility';
import type { Competition, EventFixture, EventUser, EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { areaState } from '../area-state';
import { labelsOf, withTeamsBelow } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { Session } from '../handlers';
import type { Member, World } from '../world';
import { fillDemoCalendar } from './demo';
import { createDemoInvitees } from './demo-answers';
import { createInvitee, isInvitedAsGuardian, withTeamRole } from './invitees';
import type { Duty } from './letters';

/** An event as the server stores it, also with what only its managers may see. */
export type StoredEvent = ServerOnly<EventFixture>;

/** Prepares an event for sending. The answer of the person who receives it isn’t included. */
export function sendableEvent({ unseen, ...event }: StoredEvent): EventFixture {
  void unseen; // This mark says that a stored event isn’t ready to be sent.
  return event;
}

/**
 * Gives an event a new time of change, so that devices load it again. This is also needed if the event itself is the
 * same, but somebody has answered.
 */
export const withEditedDate = (event: StoredEvent, editedDate: number): StoredEvent => ({
  ...event,
  changedDate: event.changedDate ?? event.editedDate,
  editedDate,
});

type Answer = Pick<EventUser, 'responseType' | 'responseMessage' | 'respondedDate'>;

/** The events of one club, and who is invited to them. */
export class Calendar {
  /** The events without any answers. `EventView` adds the answer of the person who receives the event. */
  readonly events = new Map<number, StoredEvent>();
  readonly venues = new Map<number, EventVenue>();
  readonly competitions = new Map<number, Competition>();
  /** The ids of events whose report was taken down by a manager or webmaster, and not by its writer. */
  readonly reportsTakenDown = new Set<number>();
  /**
   * The id of the last role in a team that existed when the demo data was created. People who joined a team later have
   * no made-up answers.
   */
  lastDemoRoleId = Infinity;
  private readonly inviteesByEvent = new Map<number, Map<number, EventUser>>();
  /**
   * The answers of people who were removed from an event, by event and person. If they are invited again, they get
   * their answer back.
   */
  private readonly formerAnswers = new Map<number, Map<number, Answer>>();
  /**
   * Who last changed something, and when. The key names what it was, such as the score of an event or somebody’s
   * answer.
   */
  private readonly lastChanges = new Map<string, { changedAt: number; changedById: number }>();
  /** The tasks at each event that people know of, such as “referee”, by event and person. */
  readonly announcedDuties = new Map<string, Duty>();
  /** The earlier start times of each event, and until when they were valid. */
  private readonly previousStarts = new Map<number, { validUntil: number; startDate: number }[]>();
  /**
   * The batch ids of events that were created as a series. The key is made of the creator’s id and the name that the
   * app gave the series.
   */
  private readonly batchIds = new Map<string, number>();

  constructor(
    readonly world: World,
    readonly club: string,
  ) {}

  /**
   * The invited people of an event, by their id. For the demo’s events, they are made up when somebody first needs
   * them.
   */
  inviteesOf(event: StoredEvent): Map<number, EventUser> {
    const storedInvitees = this.inviteesByEvent.get(event.eventFixtureId);
    if (storedInvitees) return storedInvitees;

    const demoInvitees = createDemoInvitees(this, event, this.membersOfInvitedTeams(event));
    return this.storeInvitees(event.eventFixtureId, demoInvitees);
  }

  /** Replaces the list of invited people. */
  storeInvitees(eventFixtureId: number, invitees: readonly EventUser[]): Map<number, EventUser> {
    const inviteesById = new Map(invitees.map((invitee) => [invitee.userAccountId, invitee]));
    const previousInvitees = [...(this.inviteesByEvent.get(eventFixtureId)?.values() ?? [])];
    const removedInvitees = previousInvitees.filter(({ userAccountId }) => !inviteesById.has(userAccountId));
    this.inviteesByEvent.set(eventFixtureId, inviteesById);
    this.storeFormerAnswers(removedInvitees);
    return inviteesById;
  }

  /** Invites only these members and guests to an event. People who were invited before keep their answers. */
  replaceInvitees(
    event: StoredEvent,
    members: readonly Member[],
    guests: readonly EventUser[],
  ): Map<number, EventUser> {
    const previousInvitees = this.inviteesByEvent.get(event.eventFixtureId);
    const stayingInvitees = members.flatMap((member) => {
      const invitee = previousInvitees?.get(member.userAccountId);
      if (!invitee) return [];

      // The event may now be for another of the member’s teams, in which they have another role. In past events, people
      // keep the role that they had then.
      const canHaveNewRole = isUpcoming(event) || invitee.roleInTeam === 'Guest';
      return canHaveNewRole ? withTeamRole(event, member, invitee) : invitee;
    });
    const invitees = this.storeInvitees(event.eventFixtureId, [...guests, ...stayingInvitees]);
    for (const member of members) {
      if (!invitees.has(member.userAccountId)) {
        this.addInvitee(event, member);
      }
    }
    return invitees;
  }

  uninvite({ eventFixtureId }: StoredEvent, userIds: readonly number[]): void {
    const invitees = this.inviteesByEvent.get(eventFixtureId);
    this.storeFormerAnswers(userIds.flatMap((id) => invitees?.get(id) ?? []));
    for (const id of userIds) {
      invitees?.delete(id);
      this.announcedDuties.delete(`${eventFixtureId} ${id}`);
    }
  }

  /** Removes somebody from an event and forgets their answer, because they have left the club. Returns their entry. */
  deleteInvitee({ eventFixtureId }: StoredEvent, userAccountId: number): EventUser | undefined {
    const invitees = this.inviteesByEvent.get(eventFixtureId);
    const invitee = invitees?.get(userAccountId);
    invitees?.delete(userAccountId);
    return invitee;
  }

  /**
   * Invites one more person. If this person was invited before, their earlier answer is restored. A “Yes” is only
   * restored if there is still a free place.
   */
  addInvitee(event: StoredEvent, member: Member): EventUser {
    const invitees = this.inviteesOf(event);
    const formerAnswer = this.formerAnswers.get(event.eventFixtureId)?.get(member.userAccountId);
    const hadAccepted = formerAnswer?.responseType === 'Yes';
    const hasLostPlace = hadAccepted && freePlacesLeft(event, [...invitees.values()]) === 0;

    const newInvitee = createInvitee(event, member);
    const invitee = hasLostPlace ? newInvitee : { ...newInvitee, ...formerAnswer };
    invitees.set(member.userAccountId, invitee);
    return invitee;
  }

  /** Whether a member was invited before and then removed. The member’s device may still show the event. */
  wasInvited({ eventFixtureId }: StoredEvent, { userAccountId }: Member): boolean {
    return !!this.formerAnswers.get(eventFixtureId)?.has(userAccountId);
  }

  private storeFormerAnswers(removedInvitees: readonly EventUser[]): void {
    for (const invitee of removedInvitees) {
      const { eventFixtureId, userAccountId, responseType, responseMessage, respondedDate } = invitee;
      const answers = this.formerAnswers.get(eventFixtureId) ?? new Map<number, Answer>();
      answers.set(userAccountId, { responseType, responseMessage, respondedDate });
      this.formerAnswers.set(eventFixtureId, answers);
    }
  }

  /** The batch id of a new event. All events of a series get the id of the first one. */
  batchIdFor({ eventFixtureId, creatorId }: StoredEvent, series?: string): number {
    if (!series) return eventFixtureId;

    const key = `${creatorId} ${series}`;
    const batchId = this.batchIds.get(key) ?? eventFixtureId;
    this.batchIds.set(key, batchId);
    return batchId;
  }

  /** Remembers who changed something, so that `hasNewerChange` can recognise outdated requests. */
  recordChange({ requestedAt, userId }: Session, changeKey: string): void {
    this.lastChanges.set(changeKey, { changedAt: requestedAt, changedById: userId });
  }

  /** Whether somebody has changed a value since this request was made. `storedAt` is the time of the current value. */
  hasNewerChange(session: Session, changeKey: string, storedAt = -1): boolean {
    const lastChange = this.lastChanges.get(changeKey);
    if (lastChange && lastChange.changedAt >= storedAt) {
      return session.isOlderThan(lastChange.changedAt, lastChange.changedById);
    }
    return session.isOlderThan(storedAt);
  }

  /** Remembers the start of an event before it moves to another day, because people have answered for that start. */
  rememberPreviousStart({ eventFixtureId, startDate }: StoredEvent): void {
    const earlierStarts = this.previousStarts.get(eventFixtureId) ?? [];
    this.previousStarts.set(eventFixtureId, [...earlierStarts, { validUntil: Date.now(), startDate }]);
  }

  /** If the event has moved to another day since somebody answered, returns the start for which they answered. */
  startOfOutdatedAnswer(event: StoredEvent, invitee: EventUser): number | undefined {
    const { responseType, respondedDate = -1, acknowledgedSelection = -1 } = invitee;
    // Players who have confirmed their selection for the new day don’t have to answer again.
    const hasConfirmedSelection = acknowledgedSelection > 0;
    if (!responseType || hasConfirmedSelection || !isUpcoming(event)) return undefined;

    const previousStarts = this.previousStarts.get(event.eventFixtureId) ?? [];
    const answeredStart = previousStarts.find(({ validUntil }) => respondedDate < validUntil)?.startDate;
    const isOutdated = !!answeredStart && !this.isSameDay(answeredStart, event.startDate);
    return isOutdated ? answeredStart : undefined;
  }

  /** Whether two times are on the same day in the club’s time zone. */
  isSameDay(time: number, otherTime: number): boolean {
    const zone = this.world.clubs.get(this.club)?.timezone;
    const dayOf = (ms: number) => DateTime.fromMillis(ms, { zone }).toISODate();
    return dayOf(time) === dayOf(otherTime);
  }

  /** Whether somebody still has to answer, or has to answer again because the event has moved. */
  hasToAnswer(event: StoredEvent, invitee: EventUser): boolean {
    const hasValidAnswer = !!invitee.responseType && !this.startOfOutdatedAnswer(event, invitee);
    const isInTeam = event.eventType === 'Fixture' && isSelected(invitee);
    return !hasValidAnswer && !isInTeam && this.isAskedForAnswer(event, invitee);
  }

  /**
   * Whether an invited person is asked to answer. At social events, everybody is. At other events, guardians and
   * helpers, such as umpires, aren’t.
   */
  isAskedForAnswer(event: StoredEvent, invitee: EventUser): boolean {
    const { userType, roleInTeam, userAccountId } = invitee;
    if (event.eventType === 'Social') return true;
    // Check guardians first. A guardian’s role can be in a team below the invited section, where `takesPartInTeams`
    // doesn’t look.
    if (isInvitedAsGuardian(event, invitee)) return false;
    if (userType) return isInvitedRole(userType);

    return roleInTeam === 'Guest' || this.takesPartInTeams(event, userAccountId);
  }

  /**
   * Whether a person takes part in the invited teams as a player or manager, and not as a helper, such as an umpire.
   * People without a role in these teams also take part, because they were invited one by one.
   */
  private takesPartInTeams({ contactLabelIds }: StoredEvent, userAccountId: number): boolean {
    const roles = this.world.membership(this.club, userAccountId)?.roles ?? [];
    const rolesInInvitedTeams = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
    const playsOrManages = rolesInInvitedTeams.some(({ isPlayer, isManager }) => isPlayer || isManager);
    const hasNoRoleThere = !rolesInInvitedTeams.length;
    return playsOrManages || hasNoRoleThere;
  }

  /** Invites somebody who has joined a team to its future events. Returns the events that have changed. */
  addToFutureEvents(member: Member, teamId: number): StoredEvent[] {
    const changedEvents: StoredEvent[] = [];
    for (const event of this.futureEventsOfTeam(teamId)) {
      const isInvited = this.inviteesByEvent.get(event.eventFixtureId)?.has(member.userAccountId);
      if (!isInvited) {
        this.addInvitee(event, member);
        changedEvents.push(this.markAsEdited(event));
      }
    }
    return changedEvents;
  }

  /**
   * Updates somebody’s role in the future events of a team, because players are asked for an answer and guardians
   * aren’t. Returns the events that have changed.
   */
  changeRoleInFutureEvents(member: Member, teamId: number): StoredEvent[] {
    const { userAccountId } = member;
    const changedEvents: StoredEvent[] = [];
    for (const event of this.futureEventsOfTeam(teamId)) {
      const invitees = this.inviteesByEvent.get(event.eventFixtureId);
      const invitee = invitees?.get(userAccountId);
      if (!invitees || !invitee || invitee.roleInTeam === 'Guest') continue;

      const updatedInvitee = withTeamRole(event, member, invitee);
      if (updatedInvitee !== invitee) {
        invitees.set(userAccountId, updatedInvitee);
        changedEvents.push(this.markAsEdited(event));
      }
    }
    return changedEvents;
  }

  /** Whether somebody was invited because of a team, and is no longer on any invited team. */
  hasLostInvitation(event: StoredEvent, member: Member): boolean {
    const invitee = this.inviteesOf(event).get(member.userAccountId);
    if (!invitee || invitee.roleInTeam === 'Guest') return false;

    return !this.isInAnyTeam(member, this.invitedTeamIds(event));
  }

  /** The members whom an event invites because of their team. Guests aren’t included. */
  membersOfInvitedTeams(event: StoredEvent): Member[] {
    const invitedTeamIds = this.invitedTeamIds(event);
    return this.world.members(this.club).filter((member) => this.isInAnyTeam(member, invitedTeamIds));
  }

  /**
   * Whether an accepted member is in one of these teams. Members without a team count as new members, so that they are
   * invited to the events for the whole club.
   */
  private isInAnyTeam({ roles, waiting }: Member, teamIds: ReadonlySet<number>): boolean {
    if (waiting) return false;
    if (roles.some(({ teamId }) => teamIds.has(teamId))) return true;

    const hasTeam = roles.some(({ teamId }) => this.world.teams.has(teamId));
    const isForNewMembers = () =>
      labelsOf(this.world, this.club).some(
        (label) => teamIds.has(label.contactLabelId) && isNewMemberGroup(label),
      );
    return !hasTeam && isForNewMembers();
  }

  markAsEdited(event: StoredEvent): StoredEvent {
    const editedEvent = withEditedDate(event, Date.now());
    this.events.set(event.eventFixtureId, editedEvent);
    return editedEvent;
  }

  /** Moves all invitations and answers of somebody to their other account. */
  moveInvitations(previousUserId: number, newUserId: number): void {
    for (const [eventFixtureId, invitees] of this.inviteesByEvent) {
      const invitee = invitees.get(previousUserId);
      const event = this.events.get(eventFixtureId);
      if (!invitee || !event) continue;

      const { eventUserId } = createInvitee(event, { userAccountId: newUserId, roles: [] });
      invitees.delete(previousUserId);
      invitees.set(newUserId, { ...invitee, eventUserId, userAccountId: newUserId });
      this.events.set(eventFixtureId, { ...event, editedDate: Date.now() });
    }
  }

  /**
   * Removes an event’s creator after they have left. If nobody else was chosen to manage the event, all managers of its
   * teams can manage it from now on.
   */
  removeCreator(event: StoredEvent): void {
    const { eventFixtureId, creatorId, responseOptions } = event;
    const hasOtherManager = [...this.inviteesOf(event).values()].some(
      (invitee) => invitee.userAccountId !== creatorId && hasManagerRole(invitee),
    );
    const changedEvent = { ...withEditedDate(event, Date.now()), creatorId: 0 };
    if (responseOptions?.limitManagers && !hasOtherManager) {
      changedEvent.responseOptions = { ...responseOptions, limitManagers: false };
    }
    this.events.set(eventFixtureId, changedEvent);
  }

  get futureEvents(): StoredEvent[] {
    return [...this.events.values()].filter((event) => isExistingEvent(event) && isUpcoming(event));
  }

  futureEventsOfTeam(teamId: number): StoredEvent[] {
    return this.futureEvents.filter((event) => this.invitedTeamIds(event).has(teamId));
  }

  private invitedTeamIds(event: StoredEvent): ReadonlySet<number> {
    const { contactLabelIds } = event;
    return new Set(invitesTeamsBelow(event) ? withTeamsBelow(this, contactLabelIds) : contactLabelIds);
  }

  /**
   * Whether invited people can see an event. A draft becomes visible to them when its team has been selected and the
   * event is close.
   */
  isVisibleToInvitees(event: StoredEvent): boolean {
    const isDraft = !!event.publishOptions?.draftEvent;
    return !isDraft || isVisibleToInvitees(event, [...this.inviteesOf(event).values()]);
  }

  /** Whether a member is invited. This is faster than `inviteesOf`, which also makes up answers for the demo. */
  isInvited(event: StoredEvent, member: Member): boolean {
    const storedInvitees = this.inviteesByEvent.get(event.eventFixtureId);
    if (storedInvitees) return storedInvitees.has(member.userAccountId);
    return this.isInAnyTeam(member, this.invitedTeamIds(event));
  }
}

/** Whether an event that is for a section also invites all teams in this section. */
const invitesTeamsBelow = ({ eventType }: StoredEvent) => eventType === 'Social';

const calendars = areaState((world) => {
  const calendarsByClub = new Map<string, Calendar>();
  const openCalendar = (club: string): Calendar => {
    const openedCalendar = calendarsByClub.get(club);
    if (openedCalendar) return openedCalendar;

    const calendar = new Calendar(world, club);
    calendarsByClub.set(club, calendar);
    if (world.isDemo(club)) {
      fillDemoCalendar(calendar);
    }
    calendar.lastDemoRoleId = world.nextId('addressLabel');
    return calendar;
  };
  return { calendarsByClub, openCalendar };
});

export const calendarOf = (world: World, club: string): Calendar => calendars(world).openCalendar(club);

/** The calendars that somebody has used since the server started. */
export const openedCalendars = (world: World): Calendar[] => [...calendars(world).calendarsByClub.values()];

/** Tells other areas that the club’s events or venues have changed. */
export function notifyCalendarListeners({ world, club }: ClubContext): void {
  for (const onCalendarChanged of world.calendarListeners) {
    onCalendarChanged(club);
  }
}

/**
 * Makes open apps load the list of invited people again. This concerns the event’s managers, and the families of these
 * members.
 */
export function pushUpdatedInvitees(
  calendar: Calendar,
  event: StoredEvent,
  members: readonly Member[],
): void {
  const { world, club } = calendar;
  const familyIds = calendar.isVisibleToInvitees(event) ? familyIdsOf(members) : [];
  const receiverIds = [...familyIds, ...eventManagerIdsOf(world, club, event)];
  world.push('pushEventUpdate', club, { eventFixture: sendableEvent(event) }, receiverIds);
}

/**
 * Removes a member who no longer manages a team as the creator of its events. This includes past events, because a
 * dismissed coach could otherwise delete the season’s matches and results.
 */
export function removeCreatorFromTeamEvents(
  calendar: Calendar,
  { userAccountId }: Member,
  teamId: number,
): void {
  const { world, club } = calendar;
  for (const event of calendar.events.values()) {
    const { creatorId, contactLabelIds } = event;
    const isOwnEventOfTeam = creatorId === userAccountId && contactLabelIds.includes(teamId);
    const managesEventTeam = () => contactLabelIds.some((id) => world.canManageTeam(club, userAccountId, id));
    if (isOwnEventOfTeam && !managesEventTeam()) {
      calendar.removeCreator(event);
    }
  }
}

/** Finds the venue with a printed check-in code, in any club. */
export function findVenueByCheckInCode(
  world: World,
  checkInCode: unknown,
): { venue: EventVenue; calendar: Calendar } | undefined {
  const code = typeof checkInCode === 'string' ? checkInCode.toLowerCase() : '';
  if (!code) return undefined;

  for (const club of world.clubs.keys()) {
    const calendar = calendarOf(world, club);
    const venue = [...calendar.venues.values()].find(
      ({ kestroUrl, deleted = -1 }) => kestroUrl?.toLowerCase() === code && deleted === -1,
    );
    if (venue) return { venue, calendar };
  }
  return undefined;
}

export const familyIdsOf = (members: readonly Member[]) =>
  members.flatMap(({ userAccountId, guardianIds }) => [userAccountId, ...guardianIds]);

/** Whether an invited person was made a manager of this event. */
export const hasManagerRole = (invitee: EventUser | undefined): boolean =>
  /manager/i.test(invitee?.userType ?? '');

/**
 * Whether somebody manages an event: as an administrator or fixture secretary, as its creator, as a manager of its
 * teams, or because they were made a manager of this event.
 */
export function isEventManager({ world, club }: ClubContext, event: StoredEvent, userId: number): boolean {
  const member = world.membership(club, userId);
  const managesAllEvents = !!member && canManageAllEvents(contactForRights(world, member));
  if (managesAllEvents || event.creatorId === userId) return true;

  const managesTeam = event.contactLabelIds.some((teamId) => world.canManageTeam(club, userId, teamId));
  return managesTeam || hasManagerRole(calendarOf(world, club).inviteesOf(event).get(userId));
}

/** Whether somebody has a match in their calendar without being invited, because they see the matches of all teams. */
export const followsMatch = (world: World, member: Member, { eventType }: StoredEvent): boolean =>
  eventType === 'Fixture' && canSeeAllFixtures(contactForRights(world, member));

/** The fields of a member that decide about their rights as an officer. */
const contactForRights = (world: World, { isAdministrator, addressId }: Member) => ({
  voucherAdministrator: isAdministrator,
  address: directoryOf(world).addresses.get(addressId),
});

export const eventManagerIdsOf = (world: World, club: string, event: StoredEvent): number[] =>
  world
    .members(club)
    .map(({ userAccountId }) => userAccountId)
    .filter((userId) => isEventManager({ world, club }, event, userId));

/** The events that somebody has shared on the web. They have a page even if the club’s website shows no events. */
export const sharedEventIdsOf = areaState(() => new Set<number>());

/** The events of a club by their id. */
export const eventsOf =
  (world: World) =>
  (club: string): Map<number, StoredEvent> =>
    calendarOf(world, club).events;

/** Stores in an event which chat its selected team has. */
export function linkChatToEvent(
  { world, club }: ClubContext,
  eventFixtureId: number,
  conversationId: number,
): void {
  const events = eventsOf(world)(club);
  const event = events.get(eventFixtureId);
  if (event) {
    events.set(eventFixtureId, { ...event, conversationMap: { SelectedTeam: conversationId } });
  }
}

export function selectedUserIdsOf({ world, club }: ClubContext, eventFixtureId: number): number[] {
  const calendar = calendarOf(world, club);
  const event = calendar.events.get(eventFixtureId);
  if (!event) return [];

  const selectedInvitees = [...calendar.inviteesOf(event).values()].filter(isSelected);
  return selectedInvitees.map(({ userAccountId }) => userAccountId);
}

export type ClubContext = Pick<Calendar, 'world' | 'club'>;
