/*
 * Leads from a notification, or from a link to a team, to the page or side panel that shows its
 * subject. `open()` first makes the notification's club the current one, then tests the
 * notification's fields in a fixed order and hands over to the first opener that fits. Openers
 * that end in an address go through `openPage()`, which checks that the page may be opened and
 * chooses the kind of navigation. That choice depends on `hasSwitchedClub`, so `open()` has to set
 * it before it calls an opener. The value stays in place afterwards, also for
 * `openWaitingAssign()` and `linkToTeamPage()` when they are called directly.
 */
import { inject, Injector, Service } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { JoinTeamService } from '@app/chats/data/join-team.service';
import { linkTargets } from '@app/chats/data/link-targets';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { openEventPath } from '@app/events/events.screens';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { allocateUser, contactDetail } from '@app/member/member.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Notification } from '@common/wire/newsfeed';
import type { VimblyPost } from '@common/wire/vimbly';
import { NavController } from '@ionic/angular/nav-controller';
import { NewsfeedService } from './newsfeed.service';
import { NotificationService } from './notification.service';
import { pushTarget } from './push-target';

/** Opens the page that a notification is about. */
@Service()
export class NotificationLinksService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly clubs = inject(ClubService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly injector = inject(Injector);
  private readonly joining = inject(JoinTeamService);
  private readonly language = inject(LanguageService);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly notifications = inject(NotificationService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly resolution = inject(ResolutionService);
  /**
   * Holds the function and not its result, so `pathOf()` asks for the rights at the moment when a
   * notification is opened.
   */
  private readonly rights = inject(RightsService).rights;
  private readonly rewardsOpener = inject(OpenRewardsService);
  private readonly roles = inject(ClubRolesService);
  private readonly slots = inject(AREA_SLOTS);

  /** True if the person has changed to another club by opening the last notification. */
  private hasSwitchedClub = false;

  /** Opens the notification's page, in the club that it belongs to. */
  async open(notification: Notification): Promise<void> {
    // Has to be read before the switch, because the comparison below needs the club that was
    // current until now.
    const previousClub = this.clubs.getCurrentClub().club;
    const isInRightClub = await this.linkedClub.switchToClub(notification.dravoVoucher?.club);
    if (!isInRightClub) return;

    // Set anew each time, so it goes back to false when the next notification belongs to the club
    // that is already current.
    this.hasSwitchedClub = this.clubs.getCurrentClub().club !== previousClub;
    // The order of these tests matters, because the first match wins: a notification with both a
    // graphic and a comment opens the graphic.
    if (notification.waitingRoomUsers) return this.openWaitingAssign();
    if (notification.unallocatedUsers) {
      return this.openUnallocatedMembers(notification.interactionUsers as Contact[]);
    }
    if (notification.vimblyPost) return this.openGraphic(notification.vimblyPost);

    const { eventFixtures, directMessage, comment } = notification;
    // If there are several events, the first one is opened. Without events, the id may come from a
    // message's link: "calendar/events/42" gives 42.
    const eventId = eventFixtures?.[0]?.eventFixtureId ?? eventIdFromUrl(directMessage?.targetUrl);
    if (eventId) return this.openEvent(eventId);
    if (notification.contactLabel)
      return this.openTeam(notification, notification.contactLabel.contactLabelId);

    // Undefined means that the message leads nowhere, so the tests below still get their turn. A
    // function ends the search, even one that does nothing.
    const openMessageTarget = this.messageTargetOpener(notification);
    if (openMessageTarget) return openMessageTarget();
    if (comment) return this.newsfeed.openPost(comment.newsfeedPostId, !!comment.discussionId);

    const path = this.pathOf(notification);
    if (path) {
      await this.openPage(path);
    }
  }

  private async openUnallocatedMembers(users: Contact[]): Promise<void> {
    await this.modals.open(allocateUser, { users }, sidePanel);
    // Waits for the panel's promise first, because allocating members there can change which ones
    // are still without a team.
    await this.notifications.checkForUnAllocated();
  }

  private async openGraphic(vimblyPost: VimblyPost): Promise<void> {
    // The action comes from a slot and may be absent, in which case nothing opens. It receives the
    // injector so that it can look up the services it needs.
    const openPreview = actionOf(this.slots, 'openVimblyPreview');
    await openPreview?.(this.injector, vimblyPost);
  }

  private async openEvent(eventFixtureId: number): Promise<void> {
    // With this address, a phone's back button returns to the list of notifications.
    const phonePath = '/app/notifications/s/events/open';
    const path = this.resolution.isMobileResolution ? phonePath : openEventPath;
    await this.openPage(`${path}/${eventFixtureId}`);
  }

  private async openTeam(notification: Notification, teamId: number): Promise<void> {
    const isJoinRequest = notification.interactionType.name === 'asked';
    if (isJoinRequest) {
      await this.openJoinRequest(notification);
    } else {
      await this.linkToTeamPage(teamId);
    }
  }

  /** Opens the form to add a person to the team that they have asked to join. */
  private async openJoinRequest({ interactionUsers: [person] }: Notification): Promise<void> {
    // Only the first person counts. Someone listed as a plain contact, without a user account,
    // ends the method before a panel opens.
    if (!person || !('userAccount' in person)) return;

    const { userAccountId = 0 } = person.userAccount;
    // Must finish before the synchronous lookup below, which can't wait for a contact to load.
    // Otherwise a member who isn't loaded yet would get the contact page instead of the form.
    await this.addressBook.getMissingContact(userAccountId);
    const isMember = !!this.addressBook.getContactSync(userAccountId);
    if (isMember) {
      await this.modals.open(allocateUser, { userAccountId }, sidePanel);
    } else {
      // The person couldn't be loaded, for example because they have left the club. The contact page explains this.
      const modalOptions = { ...sidePanel, hasPageStack: true };
      await this.modals.open(contactDetail, { contactId: userAccountId }, modalOptions);
    }
  }

  /**
   * Returns a function that opens the page to which a manager's message links. Undefined if the notification isn't a
   * message, or if the message has no link.
   */
  private messageTargetOpener({ directMessage, dependants }: Notification) {
    const targetUrl = directMessage?.targetUrl;
    if (!targetUrl) return undefined;
    if (targetUrl === 'brivel:rewards') return () => this.rewardsOpener.openRewards();
    if (targetUrl === 'contact:myProfile') return () => this.joining.openProfileFromNotification(dependants);

    const link = linkTargets.find(({ ourUrl }) => ourUrl === targetUrl);
    // A known link that can't be opened doesn't end the search. The address is still tried as a
    // team link and as a path.
    if (link && this.pageOpener.canOpen(link)) return () => this.pageOpener.open(link);
    if (targetUrl.startsWith('join:team:')) {
      return () => this.joining.joinFromNotification(targetUrl, dependants);
    }

    // The address is brought into one form first: "app/payments" and "payments" both become
    // "#payments". An address with a colon after its first word stays as it is.
    const path = pushTarget(withHash(targetUrl));
    // The person is already looking at the notifications.
    if (path === 'notifications') return () => undefined;
    return path ? () => this.openPage(path) : undefined;
  }

  private pathOf(notification: Notification): string | undefined {
    // For anyone but a club admin, a forwarded email falls through to the tests below and has no
    // page unless one of them matches.
    if (notification.forwardedEmail && this.rights().clubAdmin) return '/app/manage/emailReports';
    // Tested before the invoice, so that a statement that also carries an invoice still opens its
    // own tab.
    if (notification.contentType === 'AutoPayStatement') return '/app/payments?tab=autoPay';
    if (notification.stripeInvoice || notification.goCardlessMandate) return '/app/payments';
    if (notification.clubMedia) return '/app/media';
    return notification.websiteFeature ? '/app/website/reels' : undefined;
  }

  async openWaitingAssign(): Promise<void> {
    if (this.resolution.isMobileResolution) {
      await this.openPage('/app/notifications/waiting');
    } else {
      // Imported on demand, so the members center's screens are loaded only when the panel is
      // needed.
      const { waitingRoom } = await import('@app/members-center/members-center.screens');
      await this.modals.open(waitingRoom as never, { inModal: true }, { ...sidePanel, hasPageStack: true });
      await this.notifications.waitingRoomCheck();
    }
  }

  async linkToTeamPage(contactLabelId: number): Promise<void> {
    // The labels are refreshed before they are read, so that a team that was added recently can be
    // found.
    await this.labels.getLatestContactLabels();
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const contactLabel = labels.find((label) => label.contactLabelId === contactLabelId);
    // The panel needs the whole label, while the page's address needs only the id. That is why a
    // team that isn't in the list opens as a page on large screens too.
    if (this.resolution.isMobileResolution || !contactLabel) {
      await this.openPage(`/app/notifications/s/club/team/${contactLabelId}`);
    } else {
      const inputs = { contactLabel, currentClub: this.clubs.getCurrentClub(), inModal: true };
      const { teamPage } = await import('@app/team/team.screens');
      await this.modals.open(teamPage as never, inputs, { ...sidePanel, hasPageStack: true });
    }
  }

  /**
   * Handles a link to a team that was opened outside the app. Members of the team see its page, and others can join it.
   */
  async awkwardLink(link: string, member: Contact, labels: readonly ContactLabel[]): Promise<void> {
    // Takes the last number in the link: "team/7/join/25?x" gives 25. A link without digits gives
    // NaN, which equals no id, so no team is found and nothing opens.
    const [, lastNumber] = /(\d+)\D*$/.exec(link) ?? [];
    const teamId = Number(lastNumber);
    const team = labels.find(({ contactLabelId }) => contactLabelId === teamId);
    // A label counts only while its `deletedTimestamp` is -1. Somebody who was removed from the
    // team is therefore offered to join again.
    const isInTeam = member.addressLabels.some(
      ({ contactLabelId, deletedTimestamp }) => contactLabelId === teamId && deletedTimestamp === -1,
    );
    if (!team) return;
    if (isInTeam) {
      await this.linkToTeamPage(teamId);
    } else {
      // Builds the same "join:team:25" form that `messageTargetOpener()` recognizes in messages.
      await this.joining.joinFromNotification(`join:team:${teamId}`);
    }
  }

  /** Asks for a confirmation, adds a member to a team or group, and then shows what they have to pay. */
  async joinLabel(member: Contact, label: ContactLabel | undefined, message: string): Promise<void> {
    if (!label) return;

    const isTeam = !!label.displayTeam;
    // The boolean becomes part of the translation key, so the texts must be named `joinTeamtrue`
    // and `joinTeamfalse`.
    const question = this.language.text(`notifications.alerts.joinTeam${isTeam}`, { name: label.name });
    const wantsToJoin = await this.alerts.confirm(question, message, 'Yes', 'No');
    if (wantsToJoin) {
      await this.roles.assignRole(member, label, this.clubs.getCurrentClub());
    }
  }

  private async openPage(appPath: string): Promise<void> {
    // A page that may not be opened is skipped silently, so callers can't tell from the result
    // whether navigation took place.
    if (!this.pageOpener.canOpen({ appPath })) return;

    if (this.hasSwitchedClub) {
      // The back button must not lead to a page of the previous club.
      await this.navigation.navigateRoot(appPath, { animationDirection: 'forward' });
    } else {
      await this.navigation.navigateForward(appPath);
    }
  }
}

function eventIdFromUrl(targetUrl = ''): number | undefined {
  const [, id] = /calendar\/events\/(\d+)/.exec(targetUrl) ?? [];
  // Without a match, `Number(undefined)` is NaN. Both NaN and 0 become undefined here, which
  // `open()` treats as no event.
  return Number(id) || undefined;
}

/** Messages name a page in several ways, such as "payments" and "app/payments". Returns "#payments" for all of them. */
const withHash = (targetUrl: string) => targetUrl.replace(/^#?(app\/)?(?=[\w-]+(\/|$))/, '#');
