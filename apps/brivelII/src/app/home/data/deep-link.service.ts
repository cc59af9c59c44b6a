import { inject, Injectable, Injector } from '@angular/core';
import { Router } from '@angular/router';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { OpenRewardsService } from '@app/fundraising/data/open-rewards.service';
import { OpenedLinksService } from '@app/platform/data/opened-links.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { inAppPath, inAppPathOfLink } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { MobileHomeService } from '@app/shared/data/mobile-home.service';
import { ShareToService } from '@app/shared/data/share-to.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import { parseRegistrationLink } from '@common/registration-link';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, type Observable } from 'rxjs';

const drive = 'brivelchatpicker://#docsJSON=';

/** Whether a path leads to a page that isn't part of the app, such as a club's website. */
const isWebPage = (path: string) => /^\/(sites|brivel|bweb)\/(?!handbook)/.test(path);

/** Opens links that people have tapped outside the app. */
@Injectable({ providedIn: 'root' })
export class DeepLinkService {
  private readonly browser = inject(SafariViewControllerService);
  private readonly clubs = inject(ClubService);
  private readonly home = inject(MobileHomeService);
  private readonly injector = inject(Injector);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly links = inject(OpenedLinksService);
  private readonly navigation = inject(NavController);
  private readonly modals = inject(ModalService);
  private readonly rewards = inject(OpenRewardsService);
  private readonly router = inject(Router);
  private readonly sharing = inject(ShareToService);
  private readonly teams = inject(TeamDataService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  private readonly teamLink = new BehaviorSubject('');
  /** The latest link to a team, which the notifications handle. */
  readonly deepLink: Observable<string> = this.teamLink;

  bootLinks(): void {
    this.links.links.subscribe((address) => void this.follow(address));
  }

  setDeep(text: string): void {
    this.teamLink.next(text);
  }

  async openRewards(): Promise<void> {
    await this.rewards.open(true);
  }

  private async follow(address: string): Promise<void> {
    if (address.startsWith(drive)) {
      // Only accept the token if the person is choosing files from a cloud drive, because anybody can create such a
      // link.
      const { AttachmentPickerService } =
        await import('@app/shared/data/attachments/attachment-picker.service');
      if (!this.injector.get(AttachmentPickerService).googleDOpen) return;
      const token = decodeURIComponent(address.slice(drive.length));
      return window.postMessage({ token }, location.origin);
    }
    // The server already counts these purchases for the partner.
    if (address.startsWith('brivelrewardspurchase://')) return;
    if (address.startsWith('brivelrewards://')) {
      return (await this.modals.dismissAll()) ? this.openRewards() : undefined;
    }
    if (address.startsWith('brivelshareto://mobileclipper?')) return this.sharing.iOsEntry();

    const isBeta = address.includes(`${Environment.webAppHost}/kestrobeta`);
    const path = isBeta ? inAppPath(`/kestro${address.split('kestrobeta').pop()}`) : inAppPathOfLink(address);
    // Close everything first, because it would cover the page.
    if (path && !(await this.modals.dismissAll())) return;
    return path?.startsWith('/t') ? this.openTeam(path.slice(1)) : this.openPage(path);
  }

  private async openTeam(link: string): Promise<void> {
    this.setDeep(link);
    await this.navigation.navigateRoot('/app/dashboard');
    this.home.setMobileSlide(1);
  }

  async openPage(path: string | undefined): Promise<void> {
    if (path === '/kestro/') {
      await this.router.navigateByUrl('/app/dashboard');
      void this.toasts.presentToast('home.noCheckInLocation');
      return this.tutorials.openTutorial('kestro', '');
    }
    if (!path) return;
    if (isWebPage(path)) return this.browser.openUrl(`${Environment.webHost}${path}`);
    // The app reads registration links only when it starts, so reload it.
    if (parseRegistrationLink(path)) return location.assign(path);
    if (!(await this.enterClubOf(path))) return;

    this.teams.teamData = undefined;
    await this.router.navigateByUrl(path);
  }

  /** Switches to the club of a link before its page opens. Returns false if this isn't possible. */
  private async enterClubOf(path: string): Promise<boolean> {
    const [, query] = path.split(/[?#]/);
    const clubCode = new URLSearchParams(query).get('clubCode');
    // If the app is still starting, the page itself waits until the clubs are loaded.
    const areClubsKnown = this.clubs.getClubs().length > 0;
    return !clubCode || !areClubsKnown || this.linkedClub.switchToClub(clubCode);
  }
}
