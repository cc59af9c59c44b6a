import {
  freePlacesLeft,
  isExistingEvent,
  isInvitedRole,
  isSelected,
  isUpcoming,
  isVisibleToInvitees,
  sellsTickets,
} from '@common/events';
import { isLive } from '@common/members';
import { canManageAllEvents, canSeeAllFixtures } from '@common/rights';
import type { ServerOnly } from '@common/visibility';
import type { Competition, EventFixture, EventUser, EventVenue } from '@common/wire/events';
import { DateTime } from 'luxon';
import { areaState } from '../area-state';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import type { Session } from '../handlers';
import { soldPlacesByEvent } from '../payments/invoices/places';
import type { Member, TeamRole, World } from '../world';
import { fillDemoCalendar } from './demo';
import { createDemoInvitees } from './demo-answers';
import { notifyOfLostPlayers } from './reminders';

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

/** People who aren’t invited to an event any more. */
interface RemovedInvitees {
  event: StoredEvent;
  members: Member[];
  /** The removed people who were selected to play. The managers are told that they need other players. */
  selectedPlayers: Member[];
}

/** The events of one club, and who is invited to them. */
export class Calendar {
  /** The events without any answers. `EventView` adds the answer of the person who receives the event. */
  readonly events = new Map<number, StoredEvent>();
  readonly venues = new Map<number, EventVenue>();
  readonly competitions = new Map<number, Competition>();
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

    const demoInvitees = createDemoInvitees(this, event, membersOfInvitedTeams(this, event));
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
    }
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

  /** The people who haven’t answered yet. Those with a ticket don’t need to. */
  inviteesWithoutAnswer(event: StoredEvent): EventUser[] {
    const needsTicket = event.eventType !== 'Fixture' && sellsTickets(event);
    const countsPasses = true;
    const ticketTimes = needsTicket
      ? soldPlacesByEvent(this, countsPasses).get(event.eventFixtureId)?.paymentTimes
      : undefined;
    const invitees = [...this.inviteesOf(event).values()];
    return invitees.filter((invitee) => {
      const hasTicket = !!ticketTimes?.get(invitee.userAccountId);
      return !hasTicket && this.hasToAnswer(event, invitee);
    });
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

  /**
   * Removes people from a team’s future events, because they have left the team or the club has to accept them again.
   * Guests stay, and so do people who have paid or are on another invited team.
   */
  uninviteFromFutureEvents(members: readonly Member[], teamId: number): RemovedInvitees[] {
    const soldPlaces = soldPlacesByEvent(this);
    return this.futureEventsOfTeam(teamId).flatMap((event) => {
      const paymentTimes = soldPlaces.get(event.eventFixtureId)?.paymentTimes;
      const removedMembers = members.filter((member) => {
        const hasPaid = !!paymentTimes?.get(member.userAccountId);
        return this.hasLostInvitation(event, member) && !hasPaid;
      });
      return removedMembers.length ? this.removeInvitees(event, removedMembers) : [];
    });
  }

  /** Whether somebody was invited because of a team, and is no longer on any invited team. */
  private hasLostInvitation(event: StoredEvent, { userAccountId, roles, waiting }: Member): boolean {
    const invitee = this.inviteesOf(event).get(userAccountId);
    if (!invitee || invitee.roleInTeam === 'Guest') return false;

    const invitedTeamIds = this.invitedTeamIds(event);
    const isOnInvitedTeam = !waiting && roles.some(({ teamId }) => invitedTeamIds.has(teamId));
    return !isOnInvitedTeam;
  }

  private removeInvitees(event: StoredEvent, members: Member[]): RemovedInvitees {
    const invitees = this.inviteesOf(event);
    const selectedPlayers = members.filter(({ userAccountId }) => isSelected(invitees.get(userAccountId)));
    const userIds = members.map(({ userAccountId }) => userAccountId);
    this.uninvite(event, userIds);
    return { event: this.markAsEdited(event), members, selectedPlayers };
  }

  private markAsEdited(event: StoredEvent): StoredEvent {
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

  /** Removes somebody who has left the club from all future events, unless they have paid. */
  removeFormerClubMember(userAccountId: number, formerMember?: Member): void {
    const soldPlaces = soldPlacesByEvent(this);
    for (const event of this.futureEvents) {
      if (event.creatorId === userAccountId) {
        this.removeCreator(event);
      }
      const hasPaid = !!soldPlaces.get(event.eventFixtureId)?.paymentTimes.get(userAccountId);
      if (hasPaid) continue;

      const invitees = this.inviteesByEvent.get(event.eventFixtureId);
      const wasSelected = isSelected(invitees?.get(userAccountId));
      invitees?.delete(userAccountId);
      if (wasSelected && formerMember) {
        notifyOfLostPlayers(this, event, [formerMember]);
      }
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

  private futureEventsOfTeam(teamId: number): StoredEvent[] {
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
  isInvited(event: StoredEvent, { userAccountId, roles, waiting }: Member): boolean {
    const storedInvitees = this.inviteesByEvent.get(event.eventFixtureId);
    if (storedInvitees) return storedInvitees.has(userAccountId);
    if (waiting || !roles.length) return false;

    const invitedTeamIds = this.invitedTeamIds(event);
    return roles.some(({ teamId }) => invitedTeamIds.has(teamId));
  }
}

/** Whether an event that is for a section also invites all teams in this section. */
const invitesTeamsBelow = ({ eventType }: StoredEvent) => eventType === 'Social';

const calendars = areaState((world) => {
  const calendarsByClub = new Map<string, Calendar>();
  world.memberLeftListeners.push((club, userAccountId, formerMember) =>
    calendarsByClub.get(club)?.removeFormerClubMember(userAccountId, formerMember),
  );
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

export function selectedUserIdsOf({ world, club }: ClubContext, eventFixtureId: number): number[] {
  const calendar = calendarOf(world, club);
  const event = calendar.events.get(eventFixtureId);
  if (!event) return [];

  const selectedInvitees = [...calendar.inviteesOf(event).values()].filter(isSelected);
  return selectedInvitees.map(({ userAccountId }) => userAccountId);
}

export type ClubContext = Pick<Calendar, 'world' | 'club'>;

/** The accepted members of these teams, and with `includeTeamsBelow` also those of all teams below them. */
export function membersOfTeams(
  { world, club }: ClubContext,
  teamIds: readonly number[],
  includeTeamsBelow = false,
): Member[] {
  const includedTeamIds = new Set(includeTeamsBelow ? withTeamsBelow({ world, club }, teamIds) : teamIds);
  return world
    .members(club)
    .filter(({ waiting, roles }) => !waiting && roles.some(({ teamId }) => includedTeamIds.has(teamId)));
}

/** The members whom an event invites because of their team. Guests aren’t included. */
export const membersOfInvitedTeams = (clubContext: ClubContext, event: StoredEvent): Member[] =>
  membersOfTeams(clubContext, event.contactLabelIds, invitesTeamsBelow(event));

/** Returns these teams and sections, together with all teams below them at any level. */
export function withTeamsBelow({ world, club }: ClubContext, teamIds: readonly number[]): number[] {
  const labels = labelsOf(world, club).filter(isLive);
  const collectedIds = new Set(teamIds);
  let previousCount: number;
  do {
    previousCount = collectedIds.size;
    for (const { contactLabelId, parentContactLabelId } of labels) {
      if (collectedIds.has(parentContactLabelId)) {
        collectedIds.add(contactLabelId);
      }
    }
  } while (collectedIds.size > previousCount);
  return [...collectedIds];
}

/**
 * Whether somebody is only invited as the guardian of a child, and doesn’t have to answer for themselves. At social
 * events, guardians are invited like everybody else.
 */
export const isInvitedAsGuardian = (
  { eventType }: Pick<StoredEvent, 'eventType'>,
  { roleInTeam, userType }: EventUser,
): boolean => eventType !== 'Social' && roleInTeam === 'Guardian' && !userType;

/**
 * The role for which a member is invited. Somebody who plays in one invited team, and has a child in another, is
 * invited as a player.
 */
export function invitedRoleOf(
  { contactLabelIds }: Pick<StoredEvent, 'contactLabelIds'>,
  { roles }: Pick<Member, 'roles'>,
): TeamRole | undefined {
  const invitedRoles = roles.filter(({ teamId }) => contactLabelIds.includes(teamId));
  const ownRole =
    invitedRoles.find(({ isPlayer }) => isPlayer) ?? invitedRoles.find(({ name }) => name !== 'Guardian');
  return ownRole ?? invitedRoles[0] ?? roles[0];
}

/**
 * Updates an invitation after a member’s role in the invited teams has changed. A special role that the member has only
 * at this event stays.
 */
function withTeamRole(event: StoredEvent, member: Member, invitee: EventUser): EventUser {
  const { roleInTeam, player } = createInvitee(event, member);
  if (roleInTeam === invitee.roleInTeam) return invitee;

  return { ...invitee, roleInTeam, player: invitee.userType ? invitee.player : player };
}

/** Creates a member’s entry in the list of an event, without an answer. */
export function createInvitee(
  event: Pick<StoredEvent, 'eventFixtureId' | 'contactLabelIds'>,
  member: Pick<Member, 'userAccountId' | 'roles'>,
): EventUser {
  const { eventFixtureId } = event;
  const { userAccountId } = member;
  const role = invitedRoleOf(event, member);
  return {
    eventUserId: eventFixtureId * 10_000 + (userAccountId % 10_000),
    eventFixtureId,
    userAccountId,
    responseType: null,
    responseMessage: '',
    respondedDate: -1,
    selected: -1,
    draftSelection: -1,
    acknowledgedSelection: -1,
    userType: null,
    roleInTeam: role?.name ?? 'Guest',
    player: !!role?.isPlayer,
    position: '',
    lastViewedDate: -1,
  };
}
