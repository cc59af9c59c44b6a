import { inject, Injectable, Injector } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { JoinTeamService } from '@app/chats/data/join-team.service';
import { linkTargets } from '@app/chats/data/link-targets';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { openEvent } from '@app/events/events.screens';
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

/** Where a notification leads. */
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
  private readonly rewards = inject(OpenRewardsService);
  private readonly roles = inject(ClubRolesService);
  private readonly slots = inject(AREA_SLOTS);

  /** The last one that was opened led to another club. */
  private isElsewhere = false;

  /** What concerns another club opens there. */
  async open(not: Notification): Promise<void> {
    const { dravoVoucher, eventFixtures, directMessage, contactLabel, vimblyPost } = not;
    const { club } = this.clubs.getCurrentClub();
    if (!(await this.linkedClub.enter(dravoVoucher?.club))) return;

    this.isElsewhere = this.clubs.getCurrentClub().club !== club;
    if (not.waitingRoomUsers) return this.openWaitingAssign();
    if (not.unallocatedUsers) {
      await this.modals.open(allocateUser, { users: not.interactionUsers as Contact[] }, sidePanel);
      return this.ns.checkForUnAllocated();
    }
    if (vimblyPost) {
      await actionOf(this.slots, 'openVimblyPreview')?.(this.injector, vimblyPost);
      return;
    }

    const event = eventFixtures?.[0]?.eventFixtureId ?? eventIn(directMessage?.targetUrl);
    if (event) {
      // On a phone the arrow leads back to this list.
      const page = this.resolution.isMobileResolution ? '/app/notifications/s/events/open' : openEvent;
      return this.go(`${page}/${event}`);
    }
    if (contactLabel && not.interactionType.name === 'asked') return this.openPlaces(not);
    if (contactLabel) return this.linkToTeamPage(contactLabel.contactLabelId);
    if (directMessage?.targetUrl === 'brivel:rewards') return this.rewards.open();
    if (directMessage?.targetUrl === 'contact:myProfile')
      return this.joining.openProfileFromNotification(not.dependants);

    const link = linkTargets.find(({ ourUrl }) => ourUrl === directMessage?.targetUrl);
    if (link && this.pageOpener.leads(link)) return this.pageOpener.open(link);
    if (directMessage?.targetUrl?.startsWith('join:team:')) {
      return this.joining.joinFromNotification(directMessage.targetUrl, not.dependants);
    }

    const target = pushTarget(directMessage?.targetUrl?.replace(/^#?(app\/)?(?=[\w-]+(\/|$))/, '#'));
    // This list is where the person is already.
    if (target) return target === 'notifications' ? undefined : this.go(target);
    if (not.comment) return this.newsfeed.openPost(not.comment.newsfeedPostId, !!not.comment.discussionId);
    if (not.forwardedEmail && this.rights().clubAdmin) return this.go('/app/manage/emailReports');
    if (not.contentType === 'AutoPayStatement') return this.go('/app/payments?tab=autoPay');
    if (not.stripeInvoice || not.goCardlessMandate) return this.go('/app/payments');
    if (not.clubMedia) return this.go('/app/media');
    if (not.websiteFeature) return this.go('/app/website/reels');
  }

  /** Where whoever would like to join a team is put on it. */
  private async openPlaces({ interactionUsers: [asking] }: Notification): Promise<void> {
    if (!asking || !('userAccount' in asking)) return;
    const { userAccountId = 0 } = asking.userAccount;
    await this.addressBook.getMissingContact(userAccountId);
    if (this.addressBook.getContactSync(userAccountId)) {
      await this.modals.open(allocateUser, { userAccountId }, sidePanel);
    }
    // They may have left, or there is no connection: their page says so.
    else {
      await this.modals.open(contactDetail, { contactId: userAccountId }, { ...sidePanel, stack: true });
    }
  }

  async openWaitingAssign(): Promise<void> {
    if (this.resolution.isMobileResolution) {
      await this.go('/app/notifications/waiting');
    } else {
      await this.modals.open(waitingRoom as never, { inModal: true }, { ...sidePanel, stack: true });
      await this.ns.waitingRoomCheck();
    }
  }

  async linkToTeamPage(contactLabelId: number): Promise<void> {
    await this.cls.getLatestContactLabels();
    const labels = await firstDefinedValue(this.cls.currentContactLabels);
    const contactLabel = labels.find((label) => label.contactLabelId === contactLabelId);
    if (this.resolution.isMobileResolution || !contactLabel)
      return this.go(`/app/notifications/s/club/team/${contactLabelId}`);

    const inputs = { contactLabel, currentClub: this.clubs.getCurrentClub(), inModal: true };
    await this.modals.open(teamPage as never, inputs, { ...sidePanel, stack: true });
  }

  /** A link to a team was opened outside the app. */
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

  /** Asks whether a member joins a team or group, and then shows what is to pay. */
  async joinLabel(member: Contact, label: ContactLabel | undefined, message: string): Promise<void> {
    if (!label) return;
    const { name, displayTeam } = label;
    const header = this.language.text(`notifications.alerts.joinTeam${!!displayTeam}`, { name });
    if (await this.alerts.confirm(header, message, 'Yes', 'No')) {
      await this.roles.assignRole(member, label, this.clubs.getCurrentClub());
    }
  }

  private async go(appPath: string): Promise<void> {
    if (!this.pageOpener.leads({ appPath })) return;
    // No way back to what was open of the club before.
    if (this.isElsewhere) {
      await this.navigation.navigateRoot(appPath, { animationDirection: 'forward' });
    } else {
      await this.navigation.navigateForward(appPath);
    }
  }
}

const eventIn = (targetUrl = '') => Number(/calendar\/events\/(\d+)/.exec(targetUrl)?.[1]) || undefined;
