/*
 * Invents a plausible notification history for one member out of the events, roles, invoices and
 * statements that the world already holds. The constructor prepares a sorted list of untouched
 * events, and the lookups for next and last events depend on that order. A main generator then
 * delegates to one generator per topic, which mostly yield something only if fitting data exists.
 * Times are relative to the current day or hour, so the history looks recent whenever it is made
 * up. Nothing is stored here; the caller consumes what is yielded.
 */
import { isSelected } from '@common/events';
import { isOwed } from '@common/invoices';
import { hasScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import { daysFromToday } from '../demo/tools';
import { type StoredEvent, calendarOf, eventsOf } from '../events/state';
import { monthlyPaymentRules } from '../payments/accounts/monthly-payment';
import { ledgerOf, statementsOf } from '../payments/invoices/ledger';
import type { Member, World } from '../world';
import { contentAboutEvent, NotificationContent } from './notifications';

/** A notification of the demo: what has happened, who did it, and when. */
export type DemoNotification = NotificationContent & {
  interaction: string;
  /**
   * Missing if nobody in particular caused the notification, as with invoices or a prompt for a
   * result.
   */
  actorIds?: number[];
  time: number;
};

const hoursAgo = (hours: number) => Date.now() - hours * HOUR_MS;

/** Makes up the past notifications of a demo member. */
export class DemoNotificationWriter {
  /** The club’s events, from old to new. */
  private readonly events: StoredEvent[];

  constructor(
    private readonly world: World,
    private readonly member: Member,
  ) {
    this.events = [...eventsOf(world)(member.club).values()]
      .filter(({ cancelledDate, deletedDate, editedDate, publishOptions }) => {
        // Leave out events that were created or changed since the server started, because members already have real
        // notifications about them.
        const isUnchanged = editedDate < daysFromToday(-1);
        // In the date fields, -1 means that the event was neither cancelled nor deleted. Drafts
        // are left out because members would otherwise be told about unpublished events.
        return isUnchanged && cancelledDate === -1 && deletedDate === -1 && !publishOptions?.draftEvent;
      })
      .sort((a, b) => a.startDate - b.startDate);
  }

  /**
   * Yields topic by topic, not in order of time: a match selection from 3 hours ago can come
   * before a training change from yesterday, and a manager’s notification from 1 hour ago after
   * both. Whoever needs them by date has to sort them by `time`.
   */
  *createNotifications(): Generator<DemoNotification> {
    const { roles } = this.member;
    const playerRoles = roles.filter(({ isPlayer }) => isPlayer);
    // Players in many teams get notifications about their first two only, and managers about the
    // first team they manage.
    for (const { teamId } of playerRoles.slice(0, 2)) {
      yield* this.notificationsForPlayer(teamId);
    }
    const firstManagerRole = roles.find(({ isManager }) => isManager);
    if (firstManagerRole) {
      yield* this.notificationsForManager(firstManagerRole.teamId);
    }
    yield* this.notificationsAboutChildren();
    const [administratorId] = this.otherAdministrators();
    if (administratorId) {
      yield* this.notificationsFromAdministrator(administratorId);
    }
    yield* this.notificationsAboutPayments();
  }

  private *notificationsForPlayer(teamId: number): Generator<DemoNotification> {
    // Selections and changes need somebody who made them. Without another manager in the team, the
    // player gets neither, since members never appear as actors in their own history.
    const [managerId] = this.otherManagers(teamId);
    if (!managerId) return;

    const actorIds = [managerId];
    const match = this.findNextEvent('Fixture', teamId);
    const invitee = match && this.findInvitee(match, this.member.userAccountId);
    // Being invited is not enough. The notification appears only if the member is really selected
    // for this match, so that it agrees with the event it links to.
    if (match && invitee && isSelected(invitee)) {
      yield { ...contentAboutEvent(match), interaction: 'selected', actorIds, time: hoursAgo(3) };
    }
    const training = this.findNextEvent('Training', teamId);
    if (training) {
      const time = daysFromToday(-1, 19, 12);
      yield { ...contentAboutEvent(training), interaction: 'edited', actorIds, time };
    }
  }

  private otherAdministrators(): number[] {
    return this.otherMembers(({ isAdministrator }) => isAdministrator);
  }

  private *notificationsAboutPayments(): Generator<DemoNotification> {
    const { club, userAccountId, isTreasurer, isAdministrator } = this.member;
    const { dravoVoucherId } = this.world.clubs.get(club) ?? {};
    // Statements of all clubs are searched, so the voucher id has to match as well. A member of
    // two clubs would otherwise see a statement of the other one here.
    const hasStatement = [...statementsOf(this.world).values()].some(
      (statement) => statement.userAccountId === userAccountId && statement.dravoVoucherId === dravoVoucherId,
    );
    // Members only see their statements if the club collects monthly payments.
    if (hasStatement && monthlyPaymentRules(this.world, club)) {
      yield { contentType: 'AutoPayStatement', interaction: 'created', time: daysFromToday(-4, 7, 0) };
    }
    if (isTreasurer || isAdministrator) {
      const details = JSON.stringify({ description: 'notifications.debitConfirmed' });
      yield {
        contentType: 'GoCardlessMandate',
        goCardlessMandate: { details },
        interaction: 'active',
        time: daysFromToday(-5, 10, 45),
      };
    }
  }

  private otherManagers(teamId: number): number[] {
    return this.otherMembers(({ roles }) => roles.some((role) => role.teamId === teamId && role.isManager));
  }

  private *notificationsForManager(teamId: number): Generator<DemoNotification> {
    const nextMatch = this.findNextEvent('Fixture', teamId);
    // At most four team members are named, and managers are not among them. In a team without
    // other players, the notification is left out.
    const actorIds = this.otherTeamMembers(teamId).slice(0, 4);
    if (nextMatch && actorIds.length) {
      yield { ...contentAboutEvent(nextMatch), interaction: 'responded', actorIds, time: hoursAgo(1) };
    }
    const pastMatches = this.events.filter(
      ({ eventType, contactLabelIds, startDate }) =>
        eventType === 'Fixture' && contactLabelIds.includes(teamId) && startDate < Date.now(),
    );
    // Events run from old to new, so the last past match is the most recent one. With matches 14
    // and 7 days ago, this picks the one from 7 days ago, and asks for its result only if no score
    // was entered.
    const lastMatch = pastMatches.at(-1);
    if (lastMatch && !hasScore(lastMatch)) {
      const time = daysFromToday(-2, 18, 0);
      yield { ...contentAboutEvent(lastMatch), interaction: 'resultPrompt', time };
    }
  }

  private *notificationsAboutChildren(): Generator<DemoNotification> {
    const { userAccountId, club } = this.member;
    const members = this.world.members(club).filter(({ waiting }) => !waiting);
    const children = members.filter(({ guardianIds }) => guardianIds.includes(userAccountId));
    for (const child of children) {
      // Tells the guardian which child the notification is about, as the guardian is the one who
      // receives it.
      const dependants = [child.userAccountId];
      // Only the child’s first role counts. A child without any role gets team id 0 here, which is
      // meant to match no event.
      const match = this.findNextEvent('Fixture', child.roles[0]?.teamId ?? 0);
      const invitee = match && this.findInvitee(match, child.userAccountId);
      if (match && invitee && calendarOf(this.world, club).hasToAnswer(match, invitee)) {
        yield {
          ...contentAboutEvent(match),
          interaction: 'firstPrompt',
          dependants,
          time: hoursAgo(5),
        };
      }
      // At most one invoice per child is mentioned, the first one still owed, even if there are
      // several.
      const [invoice] = ledgerOf(this.world)(club).findInvoices(
        (candidate) => candidate.userAccountId === child.userAccountId && isOwed(candidate),
      );
      if (invoice) {
        yield {
          contentType: 'StripeInvoice',
          stripeInvoice: { amount: invoice.amount, currency: invoice.currency, paidTimestamp: -1 },
          dependants,
          interaction: 'created',
          time: daysFromToday(-2, 9, 30),
        };
      }
    }
  }

  private *notificationsFromAdministrator(administratorId: number): Generator<DemoNotification> {
    const actorIds = [administratorId];
    // Because of the sorting, this is the earliest upcoming social event to which the member is
    // invited. Earlier ones without an invitation are skipped.
    const socialEvent = this.events.find((event) => {
      const isUpcoming = event.eventType === 'Social' && event.startDate > Date.now();
      return isUpcoming && !!this.findInvitee(event, this.member.userAccountId);
    });
    if (socialEvent) {
      const time = daysFromToday(-3, 12, 30);
      yield { ...contentAboutEvent(socialEvent), interaction: 'posted', actorIds, time };
    }
    const group = this.world.teamsOf(this.member.club).find(({ kind }) => kind === 'group');
    // Only the club’s first group is considered. If there is none, the comparison with undefined
    // fails for each role, and no notification follows.
    const isInGroup = this.member.roles.some(({ teamId }) => teamId === group?.teamId);
    if (group && isInGroup) {
      yield {
        contentType: 'ContactLabel',
        contactLabel: { contactLabelId: group.teamId, name: group.name, displayTeam: false },
        interaction: 'added',
        actorIds,
        time: daysFromToday(-6, 9, 5),
      };
    }
    // The name placeholder stays in the text as it is; it is not replaced here. Unlike the two
    // notifications above, this one needs no matching data, so it appears whenever the club has
    // another administrator.
    const message = 'Hi |!firstName!|, the car park is closed on Saturday. Please use the ferry field.';
    yield {
      contentType: 'PushCampaign',
      pushCampaign: { message },
      interaction: 'created',
      time: daysFromToday(-1, 8, 0),
    };
  }

  /**
   * Returns the nearest future event, because `events` is sorted by start. An event that has
   * already begun no longer counts as next.
   */
  private findNextEvent(type: string, teamId: number): StoredEvent | undefined {
    return this.events.find(
      ({ eventType, contactLabelIds, startDate }) =>
        eventType === type && contactLabelIds.includes(teamId) && startDate > Date.now(),
    );
  }

  /**
   * Gives undefined for somebody who is not invited, which callers use as the test for an
   * invitation.
   */
  private findInvitee(event: StoredEvent, userAccountId: number) {
    return calendarOf(this.world, this.member.club).inviteesOf(event).get(userAccountId);
  }

  /** The other members of a team, without its managers. */
  private otherTeamMembers(teamId: number): number[] {
    return this.otherMembers(({ roles }) => roles.some((role) => role.teamId === teamId && !role.isManager));
  }

  /**
   * Leaves out the member and everybody still waiting to be accepted, and keeps the order of the
   * club’s members. Callers that take the first id rely on this order for their choice of actor.
   */
  private otherMembers(isWanted: (member: Member) => boolean): number[] {
    const { userAccountId, club } = this.member;
    const otherMembers = this.world.members(club).filter((member) => member.userAccountId !== userAccountId);
    return otherMembers
      .filter((member) => !member.waiting && isWanted(member))
      .map((member) => member.userAccountId);
  }
}
