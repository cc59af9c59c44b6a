import { isDeletedMessage } from '@common/conversations';
import {
  areRepliesVisible,
  canManageEvent,
  deadlinePassed,
  freePlacesLeft,
  isDraftSelected,
  isExistingEvent,
  isForGroupsOnly,
  isSelected,
  sellsTickets,
} from '@common/events';
import { labelsById } from '@common/members';
import { canSeeAllFixtures } from '@common/rights';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser, MatchStatistic } from '@common/wire/events';
import { chatsOf } from '../chats/state';
import { labelsOf, MemberView } from '../contacts/records';
import { directoryOf, lastDepartureFrom } from '../contacts/state';
import { refuseUnless, type Session, type UntrustedId } from '../handlers';
import { type SoldPlaces, soldPlacesByEvent } from '../payments/invoices/places';
import { hasBlocked } from '../protection/blocked-people';
import type { DeepReadonly } from '../record-access';
import type { Member } from '../world';
import { defaultEvent } from './demo';
import { type Calendar, calendarOf, sendableEvent, type StoredEvent } from './state';

/** What the signed-in person may see and do in the club’s calendar. */
export class EventView {
  readonly calendar: Calendar;
  readonly labels: Map<number, ContactLabel>;
  private readonly memberView: MemberView;
  /** The person and their dependants. */
  private readonly family: Member[];
  private salesByEvent?: Map<number, SoldPlaces>;
  /** Whether members can be named to people outside an event. Each member is only checked once. */
  private readonly namedOutsideByUserId = new Map<number, boolean>();

  /**
   * Whether a person is using the app. If not, the server is drawing a page for the public, which shows only what
   * everybody may see.
   */
  private readonly isForPerson: boolean;
  /**
   * Whether the request comes from a calendar on a public page. Anybody can find the pass of this calendar in the
   * source of the page, so it gives few rights.
   */
  private readonly isForPublicPage: boolean;

  constructor(private readonly session: Session) {
    const { world, club, pass } = session;
    this.isForPerson = !pass || pass.purpose === 'assume';
    this.isForPublicPage = !!pass && !pass.purpose && !pass.eventFixtureId;
    this.calendar = calendarOf(world, club);
    this.labels = labelsById(labelsOf(world, club));
    this.memberView = new MemberView(session);
    this.family = world
      .members(club)
      .filter(({ userAccountId }) => this.isForPerson && session.canActFor(userAccountId));
  }

  /** Returns an event that the person may see. It can’t be changed. */
  find(requestedId: UntrustedId | number): DeepReadonly<StoredEvent> {
    return this.findVisible(requestedId) as DeepReadonly<StoredEvent>;
  }

  private findVisible(requestedId: UntrustedId | number): StoredEvent {
    const event = this.calendar.events.get(Number(requestedId));
    refuseUnless(event && !this.session.member.waiting && this.canSee(event), 'We can’t find this event');
    return event;
  }

  /** All events that the person may see. To find events for the ids in a request, search only in this list. */
  visibleEvents(): StoredEvent[] {
    return [...this.calendar.events.values()].filter((event) => this.canSee(event));
  }

  /** Returns an event that the person manages. Otherwise, the request is refused. */
  findManaged(requestedId: UntrustedId | number): StoredEvent {
    const event = this.findVisible(requestedId);
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    refuseUnless(this.canManage(event), 'Only managers of the team can do this');
    return event;
  }

  /**
   * Returns an event if the person may mark who is present: as a manager, or because a manager has asked them to do it.
   */
  findToMarkPresence(requestedId: UntrustedId | number): StoredEvent {
    const event = this.findVisible(requestedId);
    const canHelp = isExistingEvent(event) && this.isAskedToMarkPresence(event);
    return canHelp ? event : this.findManaged(requestedId);
  }

  /** Whether the person may write the report about the event on the club’s website. */
  canWriteReport(event: StoredEvent): boolean {
    const reportLink = `editreport:events/reports/${event.eventFixtureId}"`;
    return this.canManage(event) || this.wasSentLinkByManager(event, reportLink);
  }

  /**
   * If a manager has taken down a report that somebody else has written, only managers can make it live again. It may
   * hurt a child, and its writer could otherwise publish it again and again.
   */
  refuseReportTakenDown(event: StoredEvent): void {
    refuseUnless(
      this.canManage(event) || !this.calendar.reportsTakenDown.has(event.eventFixtureId),
      'This report was taken down. Only the team’s managers can make it live again',
    );
  }

  /**
   * Whether a manager of the event has asked the person to mark who is present. This ends when the person leaves the
   * team. Otherwise, a dismissed coach could still see which children come to the next training sessions.
   */
  private isAskedToMarkPresence(event: StoredEvent): boolean {
    const { world, member } = this.session;
    const registerLink = `/app/events/register/${event.eventFixtureId}"`;
    const hasRegister = event.eventType !== 'Fixture';
    return (
      this.isForPerson &&
      hasRegister &&
      this.wasSentLinkByManager(event, registerLink, lastDepartureFrom(world, member, event.contactLabelIds))
    );
  }

  /** Whether somebody who manages the event has sent the person this link in a chat, after the time `since`. */
  private wasSentLinkByManager(event: StoredEvent, link: string, since = 0): boolean {
    const { world, userId } = this.session;
    const ownChats = [...chatsOf(world).all.values()].filter(({ members }) =>
      members.some(({ userAccountId }) => userAccountId === userId),
    );
    // A manager who has asked the wrong person deletes the message.
    const messagesWithLink = ownChats
      .flatMap(({ messages }) => messages)
      .filter((message) => message.message.includes(link) && !isDeletedMessage(message));
    return messagesWithLink.some(
      ({ userAccountId: senderId, sentTimestamp }) =>
        sentTimestamp > since && this.isManagedBy(event, senderId),
    );
  }

  /** Whether a member manages the event, and so may ask others to help with it. */
  private isManagedBy(event: StoredEvent, userAccountId: number): boolean {
    const { world, club } = this.session;
    const isMember = !!world.membership(club, userAccountId);
    return isMember && new EventView(this.session.forMember(userAccountId)).canManage(event);
  }

  canManage(event: StoredEvent): boolean {
    if (!this.isForPerson) return false;

    const ownInvitee = this.findOwnInvitee(event) ?? null;
    return canManageEvent(event, this.memberView.ownContact, this.labels, ownInvitee);
  }

  /** Whether the person may manage events of this type that are for these teams. */
  canManageTeams(contactLabelIds: readonly number[], eventType: StoredEvent['eventType']): boolean {
    const event = { eventType, creatorId: -1, contactLabelIds: [...contactLabelIds] };
    return this.isForPerson && canManageEvent(event, this.memberView.ownContact, this.labels);
  }

  isInOwnCalendar(event: StoredEvent): boolean {
    return this.isFamilyInvited(event) || this.canManage(event) || this.followsMatch(event);
  }

  /** Whether the person or one of their dependants was invited before. */
  wasFamilyInvited(event: StoredEvent): boolean {
    return this.family.some((member) => this.calendar.wasInvited(event, member));
  }

  /**
   * Whether the person has a match in their calendar without being invited, because they follow the matches of all
   * teams.
   */
  private followsMatch({ eventType }: StoredEvent): boolean {
    return this.isForPerson && eventType === 'Fixture' && canSeeAllFixtures(this.memberView.ownContact);
  }

  private isFamilyInvited(event: StoredEvent): boolean {
    return this.family.some((member) => this.calendar.isInvited(event, member));
  }

  /** Whether the person may see the event. Drafts are for managers, until they become visible to invited people. */
  canSee(event: StoredEvent): boolean {
    const isHiddenFromPublic = this.isForPublicPage && isForGroupsOnly(event, [...this.labels.values()]);
    if (isHiddenFromPublic) return false;

    const isDraft = !!event.publishOptions?.draftEvent;
    const isDrawnWithPass = event.eventFixtureId === this.session.pass?.eventFixtureId;
    if (!isDraft || isDrawnWithPass) return true;

    return this.canManage(event) || (this.isFamilyInvited(event) && this.calendar.isVisibleToInvitees(event));
  }

  /** The event with what only the signed-in person may know, such as their own answer. */
  show(event: StoredEvent): EventFixture {
    const ownInvitee = this.isForPerson ? this.findOwnInvitee(event) : undefined;
    const shownEvent: EventFixture = {
      ...sendableEvent(event),
      statistics: this.visibleStatistics(event),
      spacesTaken: this.ticketSalesOf(event)?.takenCount ?? this.countHiddenAcceptances(event),
      eventUserStatus: ownInvitee ? this.showOwnInvitee(event, ownInvitee) : null,
    };
    return this.isForPublicPage ? { ...shownEvent, ...publicFieldsOf(event) } : shownEvent;
  }

  /** The goals and cards of a match. People outside the match see no names of children whom the team sheet hides. */
  private visibleStatistics(event: StoredEvent): EventFixture['statistics'] {
    const { statistics } = event;
    const isHidden = ({ userAccountId }: MatchStatistic) =>
      !!userAccountId && !this.canBeNamedOutside(userAccountId);
    if (!statistics?.some(isHidden) || this.isFamilyInvited(event) || this.canManage(event))
      return statistics;

    return statistics.map((statistic) =>
      isHidden(statistic) ? { ...statistic, userAccountId: undefined } : statistic,
    );
  }

  /**
   * Whether people outside an event may read that this member takes part. A child is only named to them if the family has
   * agreed to name it in public. Otherwise, a parent who must not see the child could learn where it will be.
   */
  private canBeNamedOutside(userAccountId: number): boolean {
    const isDrawnForWebsite = !this.isForPerson && !this.isForPublicPage;
    // The website itself hides everybody who hasn’t agreed, and says that some players are missing.
    if (isDrawnForWebsite) return true;

    const { world, club } = this.session;
    const knownResult = this.namedOutsideByUserId.get(userAccountId);
    if (knownResult !== undefined) return knownResult;

    const addressId = world.membership(club, userAccountId)?.addressId ?? 0;
    const hasAgreed = directoryOf(world).addresses.get(addressId)?.publicationConsent === true;
    const canBeNamed = hasAgreed || !chatsOf(world).guardians.isChild(club, userAccountId);
    this.namedOutsideByUserId.set(userAccountId, canBeNamed);
    return canBeNamed;
  }

  private showOwnInvitee(event: StoredEvent, ownInvitee: EventUser): EventUser {
    const invitee = this.canManage(event) ? ownInvitee : withoutDraftSelection(ownInvitee);
    return this.withComputedFields(event, invitee);
  }

  /**
   * How many people outside the family have accepted. The app needs this number to show how many places are free, if
   * the person can’t see the answers themselves.
   */
  private countHiddenAcceptances(event: StoredEvent): number {
    const hasLimitedPlaces = !!event.responseOptions?.spaces;
    if (!hasLimitedPlaces || areRepliesVisible(event)) return 0;

    const seesAnswers = this.canManage(event) || this.isAskedToMarkPresence(event);
    if (seesAnswers) return 0;

    const hiddenAcceptances = [...this.calendar.inviteesOf(event).values()].filter(
      ({ responseType, userAccountId }) => responseType === 'Yes' && !this.session.canActFor(userAccountId),
    );
    return hiddenAcceptances.length;
  }

  /**
   * An empty event with the id, type and dates of the real one. Devices that may no longer show the real event get this
   * one in its place.
   */
  asDeleted(event: StoredEvent): EventFixture {
    const { eventFixtureId, addressBookId, eventType, startDate, editedDate } = event;
    return {
      ...sendableEvent({ ...defaultEvent, eventFixtureId }),
      addressBookId,
      eventType,
      startDate,
      editedDate,
      creatorId: -1,
      contactLabelIds: [],
      deletedDate: editedDate,
    };
  }

  /**
   * Adds the day for which an invited person has answered, if the event has moved to another day since. The person’s
   * own family also sees when they paid.
   */
  private withComputedFields(event: StoredEvent, storedInvitee: EventUser): EventUser {
    const invitee = { ...storedInvitee };
    const answeredFor = this.calendar.startOfOutdatedAnswer(event, invitee);
    if (answeredFor) {
      invitee.answeredFor = answeredFor;
    }
    const { userAccountId } = invitee;
    if (hasBlocked(this.session.world, this.session.userId, userAccountId)) {
      invitee.responseMessage = '';
    }
    const paid = this.session.canActFor(userAccountId)
      ? this.ticketSalesOf(event)?.ownPaymentTimes.get(userAccountId)
      : undefined;
    if (paid !== undefined) {
      invitee.paid = paid;
    }
    return invitee;
  }

  /** Somebody’s entry in the list, with only what the signed-in person may see. */
  visibleInvitee(event: StoredEvent, invitee: EventUser): EventUser {
    if (this.canManage(event)) return this.withComputedFields(event, invitee);

    const visibleFields = this.isAskedToMarkPresence(event) ? invitee : withoutDraftSelection(invitee);
    return this.withComputedFields(event, this.withoutMessage(visibleFields));
  }

  /** Removes the message with an answer, which is only for managers and the family. */
  private withoutMessage(invitee: EventUser): EventUser {
    return this.session.canActFor(invitee.userAccountId) ? invitee : { ...invitee, responseMessage: '' };
  }

  /**
   * The tickets sold for an event. They are counted once for all events of a request, and only if an event sells
   * tickets.
   */
  private ticketSalesOf(event: StoredEvent): SoldPlaces | undefined {
    if (!sellsTickets(event)) return undefined;

    this.salesByEvent ??= soldPlacesByEvent(this.session, { countsPasses: true });
    return this.salesByEvent.get(event.eventFixtureId);
  }

  /**
   * The invited people. Managers see everything. Invited people and their families see the answers without messages,
   * unless the event hides them. Everybody else sees how many people have answered, and who is selected, but not all
   * children.
   */
  visibleInvitees(event: StoredEvent): EventUser[] {
    const invitees = [...this.calendar.inviteesOf(event).values()].map((invitee) =>
      this.withComputedFields(event, invitee),
    );
    if (this.canManage(event)) return invitees;
    if (this.isAskedToMarkPresence(event)) return invitees.map((invitee) => this.withoutMessage(invitee));

    const familyIds = new Set(this.family.map(({ userAccountId }) => userAccountId));
    const visibleInvitees = invitees.map((invitee) => {
      const isFamily = familyIds.has(invitee.userAccountId);
      return isFamily ? withoutDraftSelection(invitee) : visibleToOtherInvitees(event, invitee);
    });
    if (this.isFamilyInvited(event)) return visibleInvitees;

    return withAnonymousAnswers(visibleInvitees, ({ userAccountId }) =>
      this.canBeNamedOutside(userAccountId),
    );
  }

  findInvitee(event: StoredEvent, requestedUserId: UntrustedId): EventUser {
    const invitee = this.calendar.inviteesOf(event).get(Number(requestedUserId));
    refuseUnless(invitee, 'This person isn’t invited');
    return invitee;
  }

  /** Refuses an answer that is too late, or if all places are taken. */
  refuseUnlessCanAnswer(event: StoredEvent, invitee: EventUser, newAnswer: EventUser['responseType']): void {
    refuseUnless(isExistingEvent(event), 'This event has been deleted');
    // People who keep their answer can still change the message beside it, even after the deadline.
    const isSameAnswer = !!newAnswer && newAnswer === invitee.responseType;
    const keepsAnswer = isSameAnswer && !this.calendar.startOfOutdatedAnswer(event, invitee);
    if (keepsAnswer || this.canManage(event)) return;

    refuseUnless(!deadlinePassed(event), 'It’s too late to answer. Please ask a manager of the team.');
    const isInTeam = event.eventType === 'Fixture' && isSelected(invitee);
    refuseUnless(!isInTeam, 'This player is already in the team. Please ask a manager.');

    const needsPlace = newAnswer === 'Yes' && invitee.responseType !== 'Yes';
    if (needsPlace) {
      this.refuseUnlessHasPlace(event, invitee);
    }
  }

  private refuseUnlessHasPlace(event: StoredEvent, { userAccountId }: EventUser): void {
    const invitees = [...this.calendar.inviteesOf(event).values()];
    const isFull = freePlacesLeft(event, invitees) === 0;
    refuseUnless(!isFull, 'Sorry, somebody else has just taken the last place');

    const hasPaid = !!this.ticketSalesOf(event)?.ownPaymentTimes.get(userAccountId);
    refuseUnless(hasPaid || !event.requiresPrepayment, 'The place has to be paid for first');
  }

  /** The person’s own entry in the list of invited people. */
  private findOwnInvitee(event: StoredEvent): EventUser | undefined {
    const { member, userId } = this.session;
    // Check `isInvited` first, because it is faster. In a large club, most people aren’t invited to most events.
    return this.calendar.isInvited(event, member) ? this.calendar.inviteesOf(event).get(userId) : undefined;
  }
}

/** Removes the notes for members. Only whether a match was abandoned or conceded is public. */
function publicFieldsOf({ notes }: StoredEvent): Partial<EventFixture> {
  const [earlyEnd = ''] = /Abandoned|Conceded/.exec(notes ?? '') ?? [];
  return { notes: earlyEnd, notificationText: '' };
}

/** Hides who is in the draft of a team. Only managers may know this before the team is confirmed. */
export function withoutDraftSelection(invitee: EventUser): EventUser {
  if (!isDraftSelected(invitee)) return invitee;

  const position = isSelected(invitee) ? invitee.position : '';
  return { ...invitee, draftSelection: -1, position };
}

/** What invited people see of somebody outside their family. */
function visibleToOtherInvitees(event: StoredEvent, invitee: EventUser): EventUser {
  const visibleInvitee = { ...withoutDraftSelection(invitee), lastViewedDate: -1, responseMessage: '' };
  if (!areRepliesVisible(event)) {
    Object.assign(visibleInvitee, { responseType: null, respondedDate: -1 });
  }
  if (!event.publishOptions?.teamsheetVisible) {
    Object.assign(visibleInvitee, { selected: -1, acknowledgedSelection: -1 });
  }
  return visibleInvitee;
}

/** Returns the selected players who can be named, and all other answers without names. */
function withAnonymousAnswers(
  invitees: EventUser[],
  canBeNamed: (invitee: EventUser) => boolean,
): EventUser[] {
  const isNamed = (invitee: EventUser) => isSelected(invitee) && canBeNamed(invitee);
  const team = invitees.filter(isNamed).map(visiblePlayerFields);
  const otherInvitees = invitees.filter((invitee) => !isNamed(invitee));
  // Sort the answers. In the original order, people could guess who gave which answer.
  const describeAnswer = ({ responseType, answeredFor }: EventUser) => `${responseType} ${answeredFor}`;
  otherInvitees.sort((one, other) => describeAnswer(one).localeCompare(describeAnswer(other)));
  return [...team, ...otherInvitees.map(withoutIdentity)];
}

/** What everybody in the club may know about a selected player. */
const visiblePlayerFields = (player: EventUser): EventUser => ({
  ...player,
  responseType: player.responseType === 'Yes' ? player.responseType : null,
  responseMessage: '',
  respondedDate: -1,
  acknowledgedSelection: -1,
  lastViewedDate: -1,
});

/**
 * Keeps only the answer of a person, without their name. In place of the person’s id, the entry has a negative number.
 */
function withoutIdentity(invitee: EventUser, index: number): EventUser {
  const { responseType, answeredFor, eventFixtureId } = invitee;
  const anonymousId = -(index + 1);
  return {
    eventUserId: anonymousId,
    userAccountId: anonymousId,
    eventFixtureId,
    responseType,
    answeredFor,
    selected: -1,
  };
}
