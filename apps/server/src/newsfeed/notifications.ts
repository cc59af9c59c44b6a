import { isSelected } from '@common/events';
import { isOwed } from '@common/invoices';
import { fullName } from '@common/members';
import { hasScore } from '@common/scores';
import { HOUR_MS } from '@common/time';
import type { RestartWarning } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Notification, NotificationEvent, NotificationPerson } from '@common/wire/newsfeed';
import { daysFromToday } from '../demo/tools';
import { calendarOf, eventsOf, type StoredEvent } from '../events/state';
import type { Session, UntrustedId } from '../handlers';
import { statementsOf } from '../payments/accounts/statements';
import { ledgerOf } from '../payments/invoices/ledger';
import { matchesId } from '../record-access';
import { isInvitedPerson } from '../sign-up/accounts';
import { areaState, type Member, type World } from '../world';

export type NotificationContent = Partial<Notification> & Pick<Notification, 'contentType'>;

/** Whether somebody no longer needs a notification. */
type IsObsolete = (notification: Notification, userId: number) => boolean;

interface OpenQuestions {
  /** Whether somebody still has to say if they come. Parents are asked as long as one of their children is. */
  mustReply: (userId: number) => boolean;
  /** Whether the result of the match is still missing. */
  isResultMissing: boolean;
}

const isAnswered =
  (eventFixtureId: number, still: OpenQuestions): IsObsolete =>
  (notification, userId) => {
    const { interactionType, eventFixtures = [], dependants = [] } = notification;
    const others = eventFixtures.filter((event) => event.eventFixtureId !== eventFixtureId);
    if (others.length === eventFixtures.length) return false;
    if (interactionType.name === 'resultPrompt') return !still.isResultMissing;

    const isAsking = /^(first|final)Prompt$/.test(interactionType.name);
    if (!isAsking || [userId, ...dependants].some(still.mustReply)) return false;

    // The notification is also about other events of a series, and these still need an answer.
    if (others.length) {
      notification.eventFixtures = others;
    }
    return !others.length;
  };

/** The notifications of all people, by their id. */
class Notifications {
  /** A warning that the server will restart. Everybody gets it until the restart is over. */
  restartWarning?: RestartWarning;
  private readonly listsByUser = new Map<number, Notification[]>();
  /**
   * The people whose list already contains the demo’s past notifications. These are only created when somebody opens
   * the list, because it would take too long for everybody at once.
   */
  private readonly usersWithDemoNotifications = new Set<number>();
  /** Notifications that were removed, but that a device may still show. */
  private readonly removedIds = new Map<number, number[]>();

  constructor(private readonly world: World) {}

  /**
   * The notifications that somebody may see. Those of a club are left out if the person has left it, or hasn’t
   * confirmed the address to which it invited them.
   */
  visibleFor(userId: number): Notification[] {
    return this.allFor(userId).filter(({ dravoVoucher }) => {
      const member = dravoVoucher && this.world.membership(dravoVoucher.club, userId);
      return !dravoVoucher || (!!member && isInvitedPerson(this.world, member));
    });
  }

  private allFor(userId: number): Notification[] {
    const list = this.listOf(userId);
    if (this.usersWithDemoNotifications.has(userId)) return list;

    this.usersWithDemoNotifications.add(userId);
    const latest = list.splice(0);
    for (const { club } of this.world.clubsOf(userId)) {
      const member = this.world.membership(club, userId);
      // Only demo clubs with teams get made-up notifications about the past.
      const hasPast = this.world.isDemo(club) && this.world.teamsOf(club).length > 0;
      if (!member || member.waiting || !hasPast) continue;
      for (const { name, by, when, ...news } of new DemoNotificationWriter(
        this.world,
        member,
      ).createNotifications()) {
        this.add(userId, club, name, by ?? [], when, news);
      }
    }
    list.push(...latest);
    return list;
  }

  private listOf(userId: number): Notification[] {
    const list = this.listsByUser.get(userId) ?? [];
    this.listsByUser.set(userId, list);
    return list;
  }

  add(
    userId: number,
    club: string,
    name: string,
    by: number[],
    time: number,
    news: NotificationContent,
  ): Notification {
    const { dravoVoucherId, title } = this.world.clubs.get(club)!;
    const notification: Notification = {
      interactionNotificationId: 20_000 + this.world.nextId('notification'),
      interactionType: { id: 1, name },
      interactionUsers: by.map((id) => this.notificationPerson(id)),
      created: new Date(time).toISOString(),
      createdMillis: time,
      lastInteraction: new Date(time).toISOString(),
      lastInteractionMillis: time,
      viewed: '',
      viewedMillis: '',
      dravoVoucher: { club, dravoVoucherId, title },
      userAccount: {},
      targetApp: 'BRIVEL',
      generalNotification: false,
      sharedFolderNotification: false,
      comment: null,
      media: [],
      folders: [],
      ...news,
    };
    this.listOf(userId).push(notification);
    return notification;
  }

  /**
   * Adds a notification about what somebody has done. If there is an unread one of the same kind for the same event or
   * team, the person is added to it.
   */
  addOrExtend(userId: number, club: string, name: string, by: number, news: NotificationContent): void {
    const about = ({ eventFixtures, contactLabel }: NotificationContent) =>
      eventFixtures?.[0]?.eventFixtureId ?? contactLabel?.contactLabelId;
    const known = this.allFor(userId).find(
      (one) => !one.viewedMillis && one.interactionType.name === name && about(one) === about(news),
    );
    const now = Date.now();
    if (!known) return void this.add(userId, club, name, [by], now, news);

    const others = known.interactionUsers.filter(
      (one) => 'userAccount' in one && one.userAccount.userAccountId !== by,
    );
    known.interactionUsers = [this.notificationPerson(by), ...others];
    known.lastInteraction = new Date(now).toISOString();
    known.lastInteractionMillis = now;
  }

  /** Removes the questions about an event, for example because it was cancelled. */
  removeQuestions(eventFixtureId: number, still: OpenQuestions, people?: readonly number[]): void {
    this.removeObsolete(isAnswered(eventFixtureId, still), people);
  }

  /** Marks questions as read that were answered in the calendar or by somebody else. */
  markQuestionsAsRead(eventFixtureId: number, still: OpenQuestions, session: Session): void {
    this.markAsRead(isAnswered(eventFixtureId, still), session);
  }

  /** Marks payment requests as read that were paid or withdrawn. */
  markPaymentRequestsAsRead(isOwed: (stripeInvoiceId: number) => boolean, session: Session): void {
    this.markAsRead(
      ({ interactionType, stripeInvoice, dravoVoucher }) =>
        interactionType.name === 'created' &&
        dravoVoucher?.club === session.club &&
        stripeInvoice?.paidTimestamp === -1 &&
        !!stripeInvoice.stripeInvoiceId &&
        !isOwed(stripeInvoice.stripeInvoiceId),
      session,
    );
  }

  /** Marks notifications as read, also on the person’s devices. */
  private markAsRead(isOver: IsObsolete, session: Session): void {
    for (const [userId, list] of this.listsByUser) {
      const over = list.filter((one) => !one.viewedMillis && isOver(one, userId));
      for (const one of over) {
        one.viewedMillis = String(Date.now());
      }
      const interactionNotificationIds = over.map((one) => one.interactionNotificationId);
      if (over.length) {
        session.push('setViewedNotifications', { interactionNotificationIds }, [userId]);
      }
    }
  }

  /** Removes reminders of late payments that were paid or withdrawn. */
  removePaymentReminders(club: string, isOwed: (stripeInvoiceId: number) => boolean): void {
    this.removeObsolete(
      ({ interactionType, stripeInvoice, dravoVoucher }) =>
        interactionType.name === 'overdue' &&
        dravoVoucher?.club === club &&
        !!stripeInvoice?.stripeInvoiceId &&
        !isOwed(stripeInvoice.stripeInvoiceId),
    );
  }

  /** Removes requests to join a team, because the person is on it now. */
  removeTeamRequests(userAccountId: number, teamId: number): void {
    this.removeObsolete(
      ({ interactionType, interactionUsers: [asking], contactLabel }) =>
        interactionType.name === 'asked' &&
        contactLabel?.contactLabelId === teamId &&
        !!asking &&
        'userAccount' in asking &&
        asking.userAccount.userAccountId === userAccountId,
    );
  }

  /** Removes notifications about comments, for example because the comment or its post was deleted. */
  removeCommentNotifications(isOver: (comment: NonNullable<Notification['comment']>) => boolean): void {
    this.removeObsolete(({ comment }) => !!comment && isOver(comment));
  }

  private removeObsolete(isOver: IsObsolete, people: Iterable<number> = this.listsByUser.keys()): void {
    for (const userId of people) {
      const over = new Set(this.listsByUser.get(userId)?.filter((one) => isOver(one, userId)));
      if (!over.size) continue;
      this.removeFromList(userId, over);
    }
  }

  /** Removes notifications. Devices that still show them learn about it when they load the next list. */
  private removeFromList(userId: number, gone: ReadonlySet<Notification>): void {
    const rest = this.listOf(userId).filter((one) => !gone.has(one));
    this.listsByUser.set(userId, rest);
    const ids = [...gone].map(({ interactionNotificationId }) => interactionNotificationId);
    this.removedIds.set(userId, [...this.removedIdsFor(userId), ...ids].slice(-100));
  }

  removedIdsFor(userId: number): number[] {
    return this.removedIds.get(userId) ?? [];
  }

  remove(userId: number, named: UntrustedId): Pick<Notification, 'interactionNotificationId'> | undefined {
    const found = this.allFor(userId).find((one) => matchesId(named, one.interactionNotificationId));
    if (!found) return undefined;
    this.removeFromList(userId, new Set([found]));
    return { interactionNotificationId: found.interactionNotificationId };
  }

  private notificationPerson(userAccountId: number): NotificationPerson {
    const account = this.world.accounts.get(userAccountId)!;
    const { firstName, portraitSource } = account;
    return { userAccount: { userAccountId, firstName, fullName: fullName(account), portraitSource } };
  }
}

export const notificationsOf = areaState((world) => new Notifications(world));

type DemoNotification = NotificationContent & { name: string; by?: number[]; when: number };

/** Makes up the past notifications of a demo member. */
class DemoNotificationWriter {
  private readonly events: StoredEvent[];

  constructor(
    private readonly world: World,
    private readonly member: Member,
  ) {
    this.events = [...eventsOf(world)(member.club).values()]
      .filter(({ cancelledDate, deletedDate, editedDate, publishOptions }) => {
        // Events that were created or changed since the start have real notifications.
        const isOfPast = editedDate < daysFromToday(-1);
        return isOfPast && cancelledDate === -1 && deletedDate === -1 && !publishOptions?.draftEvent;
      })
      .sort((one, other) => one.startDate - other.startDate);
  }

  *createNotifications(): Generator<DemoNotification> {
    const { member, world } = this;
    const managed = member.roles.filter(({ isManager }) => isManager).map(({ teamId }) => teamId);
    const played = member.roles.filter(({ isPlayer }) => isPlayer).map(({ teamId }) => teamId);
    const hoursAgo = (hours: number) => Date.now() - hours * HOUR_MS;

    for (const teamId of played.slice(0, 2)) {
      const match = this.findNextEvent('Fixture', teamId);
      const [manager] = this.otherManagers(teamId);
      const place = match && calendarOf(world, member.club).inviteesOf(match).get(member.userAccountId);
      if (match && manager && place && isSelected(place)) {
        yield { ...contentAboutEvent(match), name: 'selected', by: [manager], when: hoursAgo(3) };
      }
      const training = this.findNextEvent('Training', teamId);
      if (training && manager) {
        yield {
          ...contentAboutEvent(training),
          name: 'edited',
          by: [manager],
          when: daysFromToday(-1, 19, 12),
        };
      }
    }
    for (const teamId of managed.slice(0, 1)) {
      const match = this.findNextEvent('Fixture', teamId);
      const by = this.otherTeamMembers(teamId).slice(0, 4);
      if (match && by.length) {
        yield { ...contentAboutEvent(match), name: 'responded', by, when: hoursAgo(1) };
      }
      const last = this.events
        .filter(
          ({ eventType, contactLabelIds, startDate }) =>
            eventType === 'Fixture' && contactLabelIds.includes(teamId) && startDate < Date.now(),
        )
        .at(-1);
      if (last && !hasScore(last)) {
        yield { ...contentAboutEvent(last), name: 'resultPrompt', when: daysFromToday(-2, 18, 0) };
      }
    }
    yield* this.notificationsAboutChildren(hoursAgo(5));

    const social = this.events.find(
      (event) =>
        event.eventType === 'Social' &&
        event.startDate > Date.now() &&
        calendarOf(world, member.club).inviteesOf(event).has(member.userAccountId),
    );
    const [administrator] = this.otherAdministrators();
    if (social && administrator) {
      yield {
        ...contentAboutEvent(social),
        name: 'posted',
        by: [administrator],
        when: daysFromToday(-3, 12, 30),
      };
    }
    if (administrator) {
      const { name: group = '', teamId = 0 } =
        world.teamsOf(member.club).find(({ kind }) => kind === 'group') ?? {};
      const isIn = member.roles.some((role) => role.teamId === teamId);
      const contactLabel = { contactLabelId: teamId, name: group, displayTeam: false };
      if (isIn) {
        yield {
          contentType: 'ContactLabel',
          contactLabel,
          name: 'added',
          by: [administrator],
          when: daysFromToday(-6, 9, 5),
        };
      }
      const message = 'Hi |!firstName!|, the car park is closed on Saturday. Please use the ferry field.';
      yield {
        contentType: 'PushCampaign',
        pushCampaign: { message },
        name: 'created',
        when: daysFromToday(-1, 8, 0),
      };
    }
    const { dravoVoucherId } = world.clubs.get(member.club) ?? {};
    const hasStatement = [...statementsOf(world).values()].some(
      (statement) =>
        statement.userAccountId === member.userAccountId && statement.dravoVoucherId === dravoVoucherId,
    );
    if (hasStatement) {
      yield { contentType: 'AutoPayStatement', name: 'created', when: daysFromToday(-4, 7, 0) };
    }
    if (member.isTreasurer || member.isAdministrator) {
      const details = JSON.stringify({ description: 'notifications.debitConfirmed' });
      yield {
        contentType: 'GoCardlessMandate',
        goCardlessMandate: { details },
        name: 'active',
        when: daysFromToday(-5, 10, 45),
      };
    }
  }

  /** Notifications about the member’s children. */
  private *notificationsAboutChildren(when: number): Generator<DemoNotification> {
    const { userAccountId, club } = this.member;
    const children = this.world
      .members(club)
      .filter(({ guardianIds, waiting }) => guardianIds.includes(userAccountId) && !waiting);
    for (const child of children) {
      const teamId = child.roles[0]?.teamId ?? 0;
      const match = this.findNextEvent('Fixture', teamId);
      const dependants = [child.userAccountId];
      const calendar = calendarOf(this.world, club);
      const place = match && calendar.inviteesOf(match).get(child.userAccountId);
      if (match && place && calendar.hasToAnswer(match, place)) {
        yield { ...contentAboutEvent(match), name: 'firstPrompt', dependants, when };
      }
      const [bill] = ledgerOf(this.world)(club).findInvoices(
        (invoice) => invoice.userAccountId === child.userAccountId && isOwed(invoice),
      );
      if (!bill) continue;
      const stripeInvoice = { amount: bill.amount, currency: bill.currency, paidTimestamp: -1 };
      yield {
        contentType: 'StripeInvoice',
        stripeInvoice,
        dependants,
        name: 'created',
        when: daysFromToday(-2, 9, 30),
      };
    }
  }

  private findNextEvent(type: string, teamId: number): StoredEvent | undefined {
    return this.events.find(
      ({ eventType, contactLabelIds, startDate }) =>
        eventType === type && contactLabelIds.includes(teamId) && startDate > Date.now(),
    );
  }

  private otherManagers(teamId: number): number[] {
    return this.otherTeamMembers(teamId, true);
  }

  private otherTeamMembers(teamId: number, managing = false): number[] {
    return this.world
      .members(this.member.club)
      .filter(
        ({ userAccountId, roles, waiting }) =>
          !waiting &&
          userAccountId !== this.member.userAccountId &&
          roles.some((role) => role.teamId === teamId && role.isManager === managing),
      )
      .map(({ userAccountId }) => userAccountId);
  }

  private otherAdministrators(): number[] {
    return this.world
      .members(this.member.club)
      .filter(
        ({ isAdministrator, userAccountId }) =>
          isAdministrator && userAccountId !== this.member.userAccountId,
      )
      .map(({ userAccountId }) => userAccountId);
  }
}

export function contentAboutEvent(
  event: Omit<EventFixture, 'unseen'>,
  notificationText?: string,
  movedFrom?: NotificationEvent['movedFrom'],
): NotificationContent & Required<Pick<NotificationContent, 'eventFixtures'>> {
  const { eventFixtureId, title, eventType, contactLabelIds, matchTime, startDate } = event;
  const fixture: NotificationEvent = {
    eventFixtureId,
    title,
    eventType,
    contactLabelIds,
    matchTime,
    startDate,
    notificationText,
    movedFrom,
  };
  return { contentType: 'EventFixture', eventFixtures: [fixture] };
}
