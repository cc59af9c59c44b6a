import { fullName } from '@common/members';
import type { RestartWarning } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { Notification, NotificationEvent, NotificationPerson } from '@common/wire/newsfeed';
import { areaState } from '../area-state';
import type { Session, UntrustedId } from '../handlers';
import { matchesId } from '../record-access';
import { isInvitedPerson } from '../sign-up/accounts';
import type { Member, World } from '../world';
import type { DemoNotification } from './demo-notifications';

export type NotificationContent = Partial<Notification> & Pick<Notification, 'contentType'>;

/** Whether somebody no longer needs a notification. */
type IsObsolete = (notification: Notification, userId: number) => boolean;

/** The questions about an event that aren’t answered yet. */
interface OpenQuestions {
  /** Whether a member still has to say if they will come. */
  mustReply: (userId: number) => boolean;
  /** Whether the result of the match is still missing. */
  isResultMissing: boolean;
}

/**
 * Creates a check for notifications that ask something about an event. Such a notification is obsolete once the
 * question is answered, unless it also asks about other events.
 */
function createAnsweredCheck(eventFixtureId: number, openQuestions: OpenQuestions): IsObsolete {
  return (notification, userId) => {
    const { interactionType, eventFixtures = [], dependants = [] } = notification;
    const otherEvents = eventFixtures.filter((event) => event.eventFixtureId !== eventFixtureId);
    const isAboutEvent = otherEvents.length < eventFixtures.length;
    if (!isAboutEvent) return false;
    if (interactionType.name === 'resultPrompt') return !openQuestions.isResultMissing;

    const asksWhoComes = /^(first|final)Prompt$/.test(interactionType.name);
    if (!asksWhoComes) return false;

    const mustStillReply = [userId, ...dependants].some((id) => openQuestions.mustReply(id));
    if (mustStillReply) return false;

    const asksAboutOtherEvents = otherEvents.length > 0;
    if (asksAboutOtherEvents) {
      notification.eventFixtures = otherEvents;
    }
    return !asksAboutOtherEvents;
  };
}

/** How many removed notifications the server remembers for each person, so that their devices can remove them, too. */
const MAX_REMOVED_IDS = 100;

/** The notifications of all people, by their id. */
class Notifications {
  /** A warning that the server will restart. Everybody gets it until the restart is over. */
  restartWarning?: RestartWarning;
  /**
   * Makes up the past notifications of a demo member. `newsfeed/handlers.ts` sets this function, because it needs the
   * events and payments, and these import this file to notify people.
   */
  createDemoNotifications: (member: Member) => Iterable<DemoNotification> = () => [];
  private readonly listsByUser = new Map<number, Notification[]>();
  /**
   * The people whose list already contains the demo’s past notifications. Each list is only filled when it is first
   * opened, because filling all lists at once would take too long.
   */
  private readonly usersWithDemoNotifications = new Set<number>();
  /** Notifications that were removed, but that a device may still show. */
  private readonly removedIds = new Map<number, number[]>();

  constructor(private readonly world: World) {}

  /**
   * The notifications that somebody may see. A club’s notifications are left out for people who have left the club, or
   * who haven’t confirmed the address to which the club sent its invitation.
   */
  visibleFor(userId: number): Notification[] {
    return this.allFor(userId).filter(({ dravoVoucher }) => {
      if (!dravoVoucher) return true;

      const member = this.world.membership(dravoVoucher.club, userId);
      return !!member && isInvitedPerson(this.world, member);
    });
  }

  private allFor(userId: number): Notification[] {
    if (!this.usersWithDemoNotifications.has(userId)) {
      this.usersWithDemoNotifications.add(userId);
      this.addDemoNotifications(userId);
    }
    return this.listOf(userId);
  }

  /** Puts the demo’s past notifications before those that have arrived since the server started. */
  private addDemoNotifications(userId: number): void {
    const list = this.listOf(userId);
    const newNotifications = list.splice(0);
    for (const { club } of this.world.clubsOf(userId)) {
      const member = this.world.membership(club, userId);
      const hasDemoPast = this.world.isDemo(club) && this.world.teamsOf(club).length > 0;
      if (!member || member.waiting || !hasDemoPast) continue;

      const demoNotifications = this.createDemoNotifications(member);
      for (const { interaction, actorIds = [], time, ...content } of demoNotifications) {
        this.add(userId, club, interaction, actorIds, time, content);
      }
    }
    list.push(...newNotifications);
  }

  private listOf(userId: number): Notification[] {
    const list = this.listsByUser.get(userId) ?? [];
    this.listsByUser.set(userId, list);
    return list;
  }

  /** Adds a notification. `interaction` says what has happened, such as "selected", and `actorIds` who did it. */
  add(
    userId: number,
    club: string,
    interaction: string,
    actorIds: number[],
    time: number,
    content: NotificationContent,
  ): Notification {
    const { dravoVoucherId, title } = this.world.clubs.get(club)!;
    const notification: Notification = {
      interactionNotificationId: 20_000 + this.world.nextId('notification'),
      interactionType: { id: 1, name: interaction },
      interactionUsers: actorIds.map((id) => this.notificationPerson(id)),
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
      ...content,
    };
    this.listOf(userId).push(notification);
    return notification;
  }

  /**
   * Adds a notification about what somebody has done. If there is an unread notification of the same kind for the same
   * event or team, adds the person to that notification instead.
   */
  addOrExtend(
    userId: number,
    club: string,
    interaction: string,
    actorId: number,
    content: NotificationContent,
  ): void {
    const now = Date.now();
    const similarNotification = this.findUnread(userId, interaction, content);
    if (!similarNotification) {
      this.add(userId, club, interaction, [actorId], now, content);
      return;
    }

    const otherPeople = similarNotification.interactionUsers.filter(
      (person) => 'userAccount' in person && person.userAccount.userAccountId !== actorId,
    );
    similarNotification.interactionUsers = [this.notificationPerson(actorId), ...otherPeople];
    similarNotification.lastInteraction = new Date(now).toISOString();
    similarNotification.lastInteractionMillis = now;
  }

  /** Finds an unread notification of the same kind, about the same event or team. */
  private findUnread(
    userId: number,
    interaction: string,
    content: NotificationContent,
  ): Notification | undefined {
    const eventOrTeamId = ({ eventFixtures, contactLabel }: NotificationContent) =>
      eventFixtures?.[0]?.eventFixtureId ?? contactLabel?.contactLabelId;
    return this.allFor(userId).find((notification) => {
      const isSameKind = notification.interactionType.name === interaction;
      const isAboutSameThing = eventOrTeamId(notification) === eventOrTeamId(content);
      return isSameKind && isAboutSameThing && !notification.viewedMillis;
    });
  }

  /** Removes notifications that ask something about an event, unless the question is still open. */
  removeQuestions(eventFixtureId: number, openQuestions: OpenQuestions, userIds?: readonly number[]): void {
    this.removeObsolete(createAnsweredCheck(eventFixtureId, openQuestions), userIds);
  }

  /** Marks notifications as read if their question was answered somewhere else, for example in the calendar. */
  markQuestionsAsRead(eventFixtureId: number, openQuestions: OpenQuestions, session: Session): void {
    this.markAsRead(createAnsweredCheck(eventFixtureId, openQuestions), session);
  }

  /** Marks notifications about payment requests as read if the request was paid or withdrawn. */
  markPaymentRequestsAsRead(isInvoiceOwed: (stripeInvoiceId: number) => boolean, session: Session): void {
    const isSettledRequest: IsObsolete = ({ interactionType, stripeInvoice, dravoVoucher }) => {
      const isOfClub = dravoVoucher?.club === session.club;
      const isPaymentRequest = interactionType.name === 'created' && stripeInvoice?.paidTimestamp === -1;
      if (!isOfClub || !isPaymentRequest || !stripeInvoice?.stripeInvoiceId) return false;
      return !isInvoiceOwed(stripeInvoice.stripeInvoiceId);
    };
    this.markAsRead(isSettledRequest, session);
  }

  /** Removes the requests to pay an invoice, because a new request replaces them. */
  removePaymentRequests(stripeInvoiceId: number): void {
    this.removeObsolete(
      ({ interactionType, stripeInvoice }) =>
        interactionType.name === 'created' &&
        stripeInvoice?.stripeInvoiceId === stripeInvoiceId &&
        stripeInvoice.paidTimestamp === -1,
    );
  }

  /** Corrects notifications about payment requests whose amount was changed. */
  correctPaymentRequests(
    club: string,
    findOwedAmount: (stripeInvoiceId: number) => number | undefined,
  ): void {
    for (const { interactionType, stripeInvoice, dravoVoucher } of [...this.listsByUser.values()].flat()) {
      const isUnpaidRequest = interactionType.name === 'created' && stripeInvoice?.paidTimestamp === -1;
      if (!isUnpaidRequest || !stripeInvoice.stripeInvoiceId || dravoVoucher?.club !== club) continue;
      stripeInvoice.amount = findOwedAmount(stripeInvoice.stripeInvoiceId) ?? stripeInvoice.amount;
    }
  }

  /** Marks notifications as read, also on the person’s devices. */
  private markAsRead(isObsolete: IsObsolete, session: Session): void {
    for (const [userId, list] of this.listsByUser) {
      const obsolete = list.filter(
        (notification) => !notification.viewedMillis && isObsolete(notification, userId),
      );
      for (const notification of obsolete) {
        notification.viewedMillis = String(Date.now());
      }
      if (obsolete.length) {
        session.push('setViewedNotifications', { interactionNotificationIds: idsOf(obsolete) }, [userId]);
      }
    }
  }

  /** Removes reminders of late payments that were paid or withdrawn. */
  removePaymentReminders(club: string, isInvoiceOwed: (stripeInvoiceId: number) => boolean): void {
    this.removeObsolete(({ interactionType, stripeInvoice, dravoVoucher }) => {
      const isReminderOfClub = interactionType.name === 'overdue' && dravoVoucher?.club === club;
      if (!isReminderOfClub || !stripeInvoice?.stripeInvoiceId) return false;
      return !isInvoiceOwed(stripeInvoice.stripeInvoiceId);
    });
  }

  /** Removes requests to join a team, because the person is on it now. */
  removeTeamRequests(userAccountId: number, teamId: number): void {
    this.removeObsolete(({ interactionType, interactionUsers: [person], contactLabel }) => {
      const isRequestForTeam = interactionType.name === 'asked' && contactLabel?.contactLabelId === teamId;
      if (!isRequestForTeam || !person || !('userAccount' in person)) return false;
      return person.userAccount.userAccountId === userAccountId;
    });
  }

  /** Removes notifications about comments, for example because the comment or its post was deleted. */
  removeCommentNotifications(
    isObsolete: (comment: NonNullable<Notification['comment']>, userId: number) => boolean,
  ): void {
    this.removeObsolete(({ comment }, userId) => !!comment && isObsolete(comment, userId));
  }

  private removeObsolete(isObsolete: IsObsolete, userIds: Iterable<number> = this.listsByUser.keys()): void {
    for (const userId of userIds) {
      const list = this.listsByUser.get(userId) ?? [];
      const obsolete = list.filter((notification) => isObsolete(notification, userId));
      if (obsolete.length) {
        this.removeFromList(userId, obsolete);
      }
    }
  }

  /** Removes notifications. Devices that still show them learn about it when they load the next list. */
  private removeFromList(userId: number, removed: readonly Notification[]): void {
    const remaining = this.listOf(userId).filter((notification) => !removed.includes(notification));
    this.listsByUser.set(userId, remaining);
    const removedIds = [...this.removedIdsFor(userId), ...idsOf(removed)];
    this.removedIds.set(userId, removedIds.slice(-MAX_REMOVED_IDS));
  }

  removedIdsFor(userId: number): number[] {
    return this.removedIds.get(userId) ?? [];
  }

  remove(userId: number, id: UntrustedId): Pick<Notification, 'interactionNotificationId'> | undefined {
    const notification = this.allFor(userId).find(({ interactionNotificationId }) =>
      matchesId(id, interactionNotificationId),
    );
    if (!notification) return undefined;

    this.removeFromList(userId, [notification]);
    return { interactionNotificationId: notification.interactionNotificationId };
  }

  private notificationPerson(userAccountId: number): NotificationPerson {
    const account = this.world.accounts.get(userAccountId)!;
    const { firstName, portraitSource } = account;
    return { userAccount: { userAccountId, firstName, fullName: fullName(account), portraitSource } };
  }
}

export const notificationsOf = areaState((world) => new Notifications(world));

const idsOf = (notifications: readonly Notification[]) =>
  notifications.map(({ interactionNotificationId }) => interactionNotificationId);

/** The content of a notification about an event. `movedFrom` is the event’s previous time, if it was moved. */
export function contentAboutEvent(
  event: Omit<EventFixture, 'unseen'>,
  notificationText?: string,
  movedFrom?: NotificationEvent['movedFrom'],
): NotificationContent & Required<Pick<NotificationContent, 'eventFixtures'>> {
  const { eventFixtureId, title, eventType, contactLabelIds, matchTime, startDate } = event;
  const notificationEvent: NotificationEvent = {
    eventFixtureId,
    title,
    eventType,
    contactLabelIds,
    matchTime,
    startDate,
    notificationText,
    movedFrom,
  };
  return { contentType: 'EventFixture', eventFixtures: [notificationEvent] };
}
