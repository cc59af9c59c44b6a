import { inject, Injectable, Injector } from '@angular/core';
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
import { waitingRoom } from '@app/members-center/members-center.screens';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { teamPage } from '@app/team/team.screens';
import { firstDefinedValue } from '@common/loadable';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { Notification } from '@common/wire/newsfeed';
import { NavController } from '@ionic/angular/nav-controller';
import { NewsfeedService } from './newsfeed.service';
import { NotificationService } from './notification.service';
import { pushTarget } from './push-target';

/** Opens the page that a notification is about. */
@Injectable({ providedIn: 'root' })
export class NotificationLinksService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly cls = inject(ContactLabelService);
  private readonly clubs = inject(ClubService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly injector = inject(Injector);
  private readonly joining = inject(JoinTeamService);
  private readonly language = inject(LanguageService);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly ns = inject(NotificationService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(RightsService).rights;
  private readonly rewardsOpener = inject(OpenRewardsService);
  private readonly roles = inject(ClubRolesService);
  private readonly slots = inject(AREA_SLOTS);

  /** True if the last opened notification switched to another club. */
  private hasSwitchedClub = false;

  /** Opens the notification's page, in the club that it belongs to. */
  async open(notification: Notification): Promise<void> {
    const { dravoVoucher, eventFixtures, directMessage, contactLabel, vimblyPost } = notification;
    const { club } = this.clubs.getCurrentClub();
    if (!(await this.linkedClub.switchToClub(dravoVoucher?.club))) return;

    this.hasSwitchedClub = this.clubs.getCurrentClub().club !== club;
    if (notification.waitingRoomUsers) return this.openWaitingAssign();
    if (notification.unallocatedUsers) {
      await this.modals.open(allocateUser, { users: notification.interactionUsers as Contact[] }, sidePanel);
      return this.ns.checkForUnAllocated();
    }
    if (vimblyPost) {
      await actionOf(this.slots, 'openVimblyPreview')?.(this.injector, vimblyPost);
      return;
    }

    const event = eventFixtures?.[0]?.eventFixtureId ?? eventIdFromUrl(directMessage?.targetUrl);
    if (event) {
      // With this address, a phone's back button returns to the list of notifications.
      const page = this.resolution.isMobileResolution ? '/app/notifications/s/events/open' : openEventPath;
      return this.openPage(`${page}/${event}`);
    }
    if (contactLabel && notification.interactionType.name === 'asked')
      return this.openJoinRequest(notification);
    if (contactLabel) return this.linkToTeamPage(contactLabel.contactLabelId);
    if (directMessage?.targetUrl === 'brivel:rewards') return this.rewardsOpener.openRewards();
    if (directMessage?.targetUrl === 'contact:myProfile')
      return this.joining.openProfileFromNotification(notification.dependants);

    const link = linkTargets.find(({ ourUrl }) => ourUrl === directMessage?.targetUrl);
    if (link && this.pageOpener.canOpen(link)) return this.pageOpener.open(link);
    if (directMessage?.targetUrl?.startsWith('join:team:')) {
      return this.joining.joinFromNotification(directMessage.targetUrl, notification.dependants);
    }

    const target = pushTarget(directMessage?.targetUrl?.replace(/^#?(app\/)?(?=[\w-]+(\/|$))/, '#'));
    // The person is already looking at the notifications.
    if (target) return target === 'notifications' ? undefined : this.openPage(target);
    if (notification.comment)
      return this.newsfeed.openPost(notification.comment.newsfeedPostId, !!notification.comment.discussionId);
    if (notification.forwardedEmail && this.rights().clubAdmin)
      return this.openPage('/app/manage/emailReports');
    if (notification.contentType === 'AutoPayStatement') return this.openPage('/app/payments?tab=autoPay');
    if (notification.stripeInvoice || notification.goCardlessMandate) return this.openPage('/app/payments');
    if (notification.clubMedia) return this.openPage('/app/media');
    if (notification.websiteFeature) return this.openPage('/app/website/reels');
  }

  /** Opens the form to add a person to the team that they have asked to join. */
  private async openJoinRequest({ interactionUsers: [asking] }: Notification): Promise<void> {
    if (!asking || !('userAccount' in asking)) return;
    const { userAccountId = 0 } = asking.userAccount;
    await this.addressBook.getMissingContact(userAccountId);
    if (this.addressBook.getContactSync(userAccountId)) {
      await this.modals.open(allocateUser, { userAccountId }, sidePanel);
    }
    // The person couldn't be loaded, for example because they have left the club. The contact page explains this.
    else {
      await this.modals.open(
        contactDetail,
        { contactId: userAccountId },
        { ...sidePanel, hasPageStack: true },
      );
    }
  }

  async openWaitingAssign(): Promise<void> {
    if (this.resolution.isMobileResolution) {
      await this.openPage('/app/notifications/waiting');
    } else {
      await this.modals.open(waitingRoom as never, { inModal: true }, { ...sidePanel, hasPageStack: true });
      await this.ns.waitingRoomCheck();
    }
  }

  async linkToTeamPage(contactLabelId: number): Promise<void> {
    await this.cls.getLatestContactLabels();
    const labels = await firstDefinedValue(this.cls.currentContactLabels);
    const contactLabel = labels.find((label) => label.contactLabelId === contactLabelId);
    if (this.resolution.isMobileResolution || !contactLabel)
      return this.openPage(`/app/notifications/s/club/team/${contactLabelId}`);

    const inputs = { contactLabel, currentClub: this.clubs.getCurrentClub(), inModal: true };
    await this.modals.open(teamPage as never, inputs, { ...sidePanel, hasPageStack: true });
  }

  /** Handles a link to a team that was opened outside the app. */
  async awkwardLink(link: string, member: Contact, labels: readonly ContactLabel[]): Promise<void> {
    const id = Number(/(\d+)\D*$/.exec(link)?.[1]);
    const label = labels.find(({ contactLabelId }) => contactLabelId === id);
    const isOn = member.addressLabels.some(
      (place) => place.contactLabelId === id && place.deletedTimestamp === -1,
    );
    if (label && isOn) {
      await this.linkToTeamPage(id);
    } else {
      await this.joinLabel(member, label, '');
    }
  }

  /** Asks for a confirmation, adds a member to a team or group, and then shows what they have to pay. */
  async joinLabel(member: Contact, label: ContactLabel | undefined, message: string): Promise<void> {
    if (!label) return;
    const { name, displayTeam } = label;
    const header = this.language.text(`notifications.alerts.joinTeam${!!displayTeam}`, { name });
    if (await this.alerts.confirm(header, message, 'Yes', 'No')) {
      await this.roles.assignRole(member, label, this.clubs.getCurrentClub());
    }
  }

  private async openPage(appPath: string): Promise<void> {
    if (!this.pageOpener.canOpen({ appPath })) return;
    // After a switch of clubs, the back button must not lead to a page of the previous club.
    if (this.hasSwitchedClub) {
      await this.navigation.navigateRoot(appPath, { animationDirection: 'forward' });
    } else {
      await this.navigation.navigateForward(appPath);
    }
  }
}

const eventIdFromUrl = (targetUrl = '') =>
  Number(/calendar\/events\/(\d+)/.exec(targetUrl)?.[1]) || undefined;
