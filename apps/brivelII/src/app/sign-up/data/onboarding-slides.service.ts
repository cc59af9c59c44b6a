import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { isUserBusy } from '@app/platform/data/is-user-busy';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ClubFolderService } from '@app/shared/data/club-folder.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { ModalService } from '@app/shared/modal.service';
import { isStockImage } from '@common/branding';
import { firstDefinedValue } from '@common/loadable';
import { MINUTE_MS } from '@common/time';
import { wait } from '@common/wait';
import type { ClubRecord } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { onboardingSlides } from '../sign-up.screens';
import { NewClubSetupService } from './new-club-setup.service';
import { brandingSlide, documentsSlide, type OnboardingSlide, tutSlides } from './onboarding-slides';

const PROGRESS_ATTRIBUTE = 'onBoardingSlidesProgress';
/** In clubs created after this time, the slide about documents comes earlier. */
const DOCUMENTS_SLIDE_MOVED_AT = 1_680_562_799_999;
const EARLY_DOCUMENTS_INDEX = 6;
const MIN_CHECK_INTERVAL_MS = 5000;
const MIN_TOUR_INTERVAL_MS = 5 * MINUTE_MS;

/** A tour of what the app can do for a club. It opens by itself if an administrator hasn't seen it yet. */
@Service()
export class OnboardingSlidesService {
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly dates = inject(DateTimeService);
  private readonly folders = inject(ClubFolderService);
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly router = inject(Router);
  private readonly account = inject(UserAccountService);
  private readonly clubSetup = inject(NewClubSetupService);

  readonly tutSlides = tutSlides;
  /**
   * The label of the last slide that the person has seen in this club. It is "dismissed" if they don't want to see
   * more, and empty if they haven't seen any.
   */
  readonly lastSeenSubject = new BehaviorSubject('');

  private lastStarted = 0;
  private lastRun = 0;
  private isOpen = false;
  /**
   * The request that stores the last slide. The next request waits for it, because two at once would create two
   * records.
   */
  private lastSave: Promise<unknown> = Promise.resolve();

  constructor() {
    this.account.clubService.currentClubChanges.subscribe(() => {
      this.lastSeenSubject.next('');
      void this.checkLastSeen();
    });
  }

  /** The slides of the tour in their usual order. */
  thisGetSlides(club?: Pick<ClubRecord, 'createdDateTimestamp'>): OnboardingSlide[] {
    const slides = [...this.tutSlides];
    if (club) {
      const isDocumentsSlideEarly = club.createdDateTimestamp > DOCUMENTS_SLIDE_MOVED_AT;
      const documentsIndex = isDocumentsSlideEarly ? EARLY_DOCUMENTS_INDEX : slides.length;
      slides.splice(documentsIndex, 0, documentsSlide);
    }
    return slides;
  }

  /** The slides of the tour. If the club has no badge yet, the first one asks for it. */
  async getSlides(context?: 'sideMenu'): Promise<OnboardingSlide[]> {
    const club = await this.waitForClub();
    const slides = this.thisGetSlides(club);
    const asksForBadge = context !== 'sideMenu' && hasDefaultIcon(club);
    return asksForBadge ? [brandingSlide, ...slides] : slides;
  }

  /**
   * Welcomes a new administrator on the home page with the tour or an offer of free drills. If it is time for neither,
   * returns whether to show a greeting at the button for the administrator's tools.
   */
  async checkNewClub(): Promise<boolean> {
    const now = this.dates.getLocal();
    const nowMs = now.toMillis();
    const wasJustChecked = nowMs - this.lastStarted < MIN_CHECK_INTERVAL_MS;
    const hadJustTour = nowMs - this.lastRun < MIN_TOUR_INTERVAL_MS;
    if (wasJustChecked || hadJustTour) return false;

    this.lastStarted = nowMs;

    const club = await this.waitForClub();
    const progress = await this.storedProgressIn(club);
    const createdAt = club.createdDateTimestamp;
    const isLessThanOneWeekOld = createdAt > now.minus({ days: 7 }).toMillis();
    const isDatePlausible = createdAt < now.plus({ days: 1 }).toMillis();
    const isNewForPerson = isDatePlausible && (isLessThanOneWeekOld || !progress);
    if (!isNewForPerson) return this.hasNotSeenMenu();

    const freeDrills = await firstDefinedValue(this.attributes.hasAttribute('freeFolderAccess'));
    if (freeDrills) {
      await this.offerFreeDrills(freeDrills[0]?.value ?? '', club);
      return false;
    }

    this.lastRun = nowMs;
    if (!progress) {
      await this.startTour(club);
      return false;
    }
    if (!this.hasSeenAllSlides(club, progress)) return false;
    return this.hasNotSeenMenu();
  }

  private async hasNotSeenMenu(): Promise<boolean> {
    const hasSeenMenu = await firstDefinedValue(this.userActions.hasAction('seenAdminMenu'));
    return !hasSeenMenu;
  }

  private async offerFreeDrills(drillPackCode: string, club: ClubRecord): Promise<void> {
    const wasOffered = await firstDefinedValue(this.userActions.hasAction('shownFreeFolderPopUp'));
    if (wasOffered) return;

    let isDialogOpen = true;
    while (isDialogOpen) {
      await this.waitUntilDialogsAreClosed();
      // A new founder may still be asked for their own details. This question can take a moment to appear.
      await wait(1000);
      isDialogOpen = !!(await this.topDialog());
    }
    if (!this.isIdleIn(club)) return;

    void this.folders.openFreeFolderModal(drillPackCode, club);
    this.userActions.record('shownFreeFolderPopUp');
  }

  /** Opens the tour, unless the person has something else to do first. */
  private async startTour(club: ClubRecord): Promise<void> {
    const pendingSetupStep = await this.clubSetup.pendingStep();
    // The person will first be asked to finish the club's setup, which opens another page.
    if (pendingSetupStep !== undefined) return;

    const hasBranding = await firstDefinedValue(this.userActions.hasAction('hasBranding'));
    await this.waitUntilDialogsAreClosed();
    // If the person has changed to another club or started something else, the tour waits for the next start.
    if (!this.isIdleIn(club)) return;

    const [firstSlide] = this.thisGetSlides(club);
    const previousLabel = hasBranding ? firstSlide?.label : '';
    await this.open(previousLabel, { offersBranding: true });
  }

  private hasSeenAllSlides(club: ClubRecord, progress: UserAttribute): boolean {
    const slides = this.thisGetSlides(club);
    const [firstSlide] = slides;
    const seenLabels = progress.value ? progress.value.split(',') : [firstSlide?.label];
    const hasDismissedTour = seenLabels.includes('dismissed');
    return !hasDismissedTour && slides.every(({ label }) => seenLabels.includes(label));
  }

  async checkLastSeen(): Promise<void> {
    const previousLabel = this.lastSeenSubject.value;
    const club = await this.waitForClub();
    const progress = await this.storedProgressIn(club);
    const isSameClub = this.account.clubService.getCurrentClub().club === club.club;
    const hasSeenOtherSlide = this.lastSeenSubject.value !== previousLabel;
    if (!isSameClub || hasSeenOtherSlide) return;

    const lastLabel = progress?.value.split(',').at(-1);
    this.lastSeenSubject.next(lastLabel ?? '');
  }

  /** The person's progress in this club, or false if they haven't seen any slide. */
  async checkAttribute(dravoVoucherId: number): Promise<UserAttribute | UserAttribute[] | false> {
    const attributes = await firstDefinedValue(this.attributes.hasAttribute(PROGRESS_ATTRIBUTE));
    if (!attributes) return false;

    const attributesOfClub = attributes.filter((attribute) => attribute.dravoVoucherId === dravoVoucherId);
    const [firstAttribute] = attributesOfClub;
    if (!firstAttribute) return false;

    return attributesOfClub.length > 1 ? attributesOfClub : firstAttribute;
  }

  /** Stores that a slide was seen. "dismissed" means that the person doesn't want to see more. */
  record(label: string): Promise<void> {
    this.lastSeenSubject.next(label);
    const club = this.account.clubService.getCurrentClub();
    const { userAccountId } = this.account.getCurrentUser();
    const saving = this.lastSave.then(() => this.addToProgress(label, club, userAccountId));
    this.lastSave = saving;
    return saving;
  }

  private async addToProgress(label: string, club: ClubRecord, userAccountId: number): Promise<void> {
    const progress = await this.storedProgressIn(club);
    const seenLabels = progress?.value ? progress.value.split(',') : [];
    if (seenLabels.includes(label)) return;

    await this.attributes.record({
      attributeId: progress?.attributeId ?? -1,
      userAccountId,
      dravoVoucherId: club.dravoVoucherId,
      created: -1,
      edited: -1,
      name: PROGRESS_ATTRIBUTE,
      value: [...seenLabels, label].join(','),
    });
  }

  /**
   * Opens the tour at the slide after the one with this label. Without a label, continues after the last slide that was
   * seen. With `offersBranding`, a club without its own badge is asked for one on the first slide.
   */
  async open(previousLabel = '', { offersBranding } = { offersBranding: false }): Promise<void> {
    if (this.isOpen || this.router.url.includes('welcome')) return;

    this.isOpen = true;
    try {
      const club = await this.waitForClub();
      const slides = this.thisGetSlides(club);
      const includesBranding = offersBranding || previousLabel === 'branding';
      if (includesBranding && hasDefaultIcon(club)) {
        slides.unshift(brandingSlide);
      }
      const lastSeenLabel = previousLabel || this.lastSeenSubject.value;
      const startIndex = slides.findIndex(({ label }) => label === lastSeenLabel) + 1;
      const inputs = { tutSlides: slides, startIndex };
      await this.modals.open(onboardingSlides, inputs, { cssClass: 'fullHeight480' });
    } finally {
      this.isOpen = false;
    }
  }

  private async storedProgressIn({ dravoVoucherId }: ClubRecord): Promise<UserAttribute | undefined> {
    const progress = await this.checkAttribute(dravoVoucherId);
    if (!progress) return undefined;
    return Array.isArray(progress) ? progress[0] : progress;
  }

  private waitForClub(): Promise<ClubRecord> {
    return firstValueFrom(this.account.clubService.currentClub.pipe(filter(({ club }) => !!club)));
  }

  /** Whether the person is on the home page of this club, and isn't doing anything there. */
  private isIdleIn({ club }: ClubRecord): boolean {
    const isSameClub = this.account.clubService.getCurrentClub().club === club;
    const [path] = this.router.url.split(/[?#]/);
    const isAtHome = path === '/app/dashboard';
    return isSameClub && isAtHome && !isUserBusy();
  }

  /** Waits until all other alerts and modals are closed. */
  private async waitUntilDialogsAreClosed(): Promise<void> {
    let dialog = await this.topDialog();
    while (dialog) {
      await dialog.onDidDismiss();
      // The next alert may take a moment to appear.
      await wait(1000);
      dialog = await this.topDialog();
    }
  }

  private async topDialog(): Promise<HTMLIonAlertElement | HTMLIonModalElement | undefined> {
    await this.modals.whenAllOpened();
    const topAlert = await this.alerts.getTop();
    if (topAlert) return topAlert;
    return this.modalController.getTop();
  }
}

const hasDefaultIcon = ({ groupIcon }: ClubRecord) => isStockImage(groupIcon);
