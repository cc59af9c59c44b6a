import { inject, Injector, Service } from '@angular/core';
import { Router } from '@angular/router';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { inAppPath, inAppPathOfLink } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { ShareToService } from '@app/shared/data/share-to.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { parseRegistrationLink } from '@common/registration-link';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, type Observable } from 'rxjs';

/** The beginning of links that bring a token for the person's cloud drive. */
const CLOUD_DRIVE_LINK = 'brivelchatpicker://#docsJSON=';

const NOTIFICATIONS_SLIDE = 1;

/** Whether a path leads to a page that isn't part of the app, such as a club's website. */
const isWebPage = (path: string) => /^\/(sites|brivel|bweb)\/(?!handbook)/.test(path);

/** Opens links that people have tapped outside the app. */
@Service()
export class DeepLinkService {
  private readonly browser = inject(SafariViewControllerService);
  private readonly clubs = inject(ClubService);
  private readonly slides = inject(MobileHomeService);
  private readonly injector = inject(Injector);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly links = inject(OpenedLinksService);
  private readonly navigation = inject(NavController);
  private readonly modals = inject(ModalService);
  private readonly router = inject(Router);
  private readonly sharing = inject(ShareToService);
  private readonly teams = inject(TeamDataService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  private readonly teamLink = new BehaviorSubject('');
  /** The latest link to a team. The page with the notifications opens it. */
  readonly deepLink: Observable<string> = this.teamLink;

  bootLinks(): void {
    this.links.links.subscribe((address) => void this.openLink(address));
  }

  setDeep(text: string): void {
    this.teamLink.next(text);
  }

  async openRewards(): Promise<void> {
    const { OpenRewardsService } = await import('@app/fundraising/data/open-rewards.service');
    await this.injector.get(OpenRewardsService).openRewards(true);
  }

  private async openLink(address: string): Promise<void> {
    if (address.startsWith(CLOUD_DRIVE_LINK)) return this.sendCloudDriveToken(address);

    // The server already counts these purchases for the partner.
    if (address.startsWith('brivelrewardspurchase://')) return;

    if (address.startsWith('brivelrewards://')) {
      const areModalsClosed = await this.modals.dismissAll();
      if (areModalsClosed) {
        await this.openRewards();
      }
      return;
    }
    if (address.startsWith('brivelshareto://mobileclipper?')) return this.sharing.iOsEntry();

    await this.openWebLink(address);
  }

  /** Gives the file picker the token with which it can read the person's cloud drive. */
  private async sendCloudDriveToken(address: string): Promise<void> {
    const { AttachmentPickerService } =
      await import('@app/shared/data/attachments/attachment-picker.service');
    // Only accept the token if the person is choosing files from a cloud drive, because anybody can create such a
    // link.
    const isChoosingFiles = this.injector.get(AttachmentPickerService).googleDOpen;
    if (!isChoosingFiles) return;

    const token = decodeURIComponent(address.slice(CLOUD_DRIVE_LINK.length));
    window.postMessage({ token }, location.origin);
  }

  private async openWebLink(address: string): Promise<void> {
    const path = pathOfWebLink(address);
    // Close all modals first, because they would cover the page.
    if (path && !(await this.modals.dismissAll())) return;

    if (path?.startsWith('/t')) {
      await this.openTeam(path.slice(1));
    } else {
      await this.openPage(path);
    }
  }

  private async openTeam(link: string): Promise<void> {
    this.setDeep(link);
    await this.navigation.navigateRoot('/app/dashboard');
    this.slides.setMobileSlide(NOTIFICATIONS_SLIDE);
  }

  async openPage(path: string | undefined): Promise<void> {
    if (!path) return;
    if (path === '/kestro/') return this.explainCheckIn();
    if (isWebPage(path)) return this.browser.openUrl(`${Environment.webHost}${path}`);
    // The app reads registration links only when it starts, so reload it.
    if (parseRegistrationLink(path)) return location.assign(path);

    const isInClub = await this.switchToClubOfLink(path);
    if (!isInClub) return;

    this.teams.teamData = undefined;
    await this.router.navigateByUrl(path);
  }

  /** Explains the check-in to somebody whose link doesn't say at which venue they are. */
  private async explainCheckIn(): Promise<void> {
    await this.router.navigateByUrl('/app/dashboard');
    void this.toasts.presentToast('home.noCheckInLocation');
    await this.tutorials.openTutorial('kestro', '');
  }

  /** Switches to the club of a link before its page opens. Returns false if this isn't possible. */
  private async switchToClubOfLink(path: string): Promise<boolean> {
    const [, query] = path.split(/[?#]/);
    const clubCode = new URLSearchParams(query).get('clubCode');
    // If the app is still starting, the page itself waits until the clubs are loaded.
    const areClubsKnown = this.clubs.getClubs().length > 0;
    if (!clubCode || !areClubsKnown) return true;

    return this.linkedClub.switchToClub(clubCode);
  }
}

/** Returns the page of the app to which a link leads. Links to the check-in's beta version open the normal one. */
function pathOfWebLink(address: string): string | undefined {
  const isCheckInBeta = address.includes(`${Environment.webAppHost}/kestrobeta`);
  if (!isCheckInBeta) return inAppPathOfLink(address);

  const pathInCheckIn = address.split('kestrobeta').pop();
  return inAppPath(`/kestro${pathInCheckIn}`);
}
