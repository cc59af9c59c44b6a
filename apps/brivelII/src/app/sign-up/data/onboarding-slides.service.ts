import { inject, Injectable } from '@angular/core';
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
import { wait } from '@common/wait';
import type { ClubRecord } from '@common/wire/session';
import type { UserAttribute } from '@common/wire/sign-up';
import { ModalController } from '@ionic/angular/modal-controller';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import { onboardingSlides } from '../sign-up.screens';
import { NewClubSetupService } from './new-club-setup.service';
import { brandingSlide, documentsSlide, type OnboardingSlide, tutSlides } from './onboarding-slides';

const progress = 'onBoardingSlidesProgress';
/** In clubs created after this time, the slide about documents comes earlier. */
const DOCUMENTS_EARLY = 1_680_562_799_999;

/** A tour of what the app can do for a club. It opens by itself if an administrator hasn't seen it yet. */
@Injectable({ providedIn: 'root' })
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

  thisGetSlides(club?: Pick<ClubRecord, 'createdDateTimestamp'>): OnboardingSlide[] {
    if (!club) return [...this.tutSlides];
    const place = club.createdDateTimestamp > DOCUMENTS_EARLY ? 6 : this.tutSlides.length;
    return [...this.tutSlides.slice(0, place), documentsSlide, ...this.tutSlides.slice(place)];
  }

  /** The slides of the tour. If the club has no badge yet, the first one asks for it. */
  async getSlides(context?: 'sideMenu'): Promise<OnboardingSlide[]> {
    const club = await this.waitForClub();
    return context !== 'sideMenu' && hasDefaultIcon(club)
      ? [brandingSlide, ...this.thisGetSlides(club)]
      : this.thisGetSlides(club);
  }

  /**
   * Returns whether to greet a new administrator at the button for their tools. Instead of this, the method may open
   * the tour or offer free drills.
   */
  async checkNewClub(): Promise<boolean> {
    const now = this.dates.getLocal();
    const time = now.toMillis();
    if (time - this.lastStarted < 5000 || time - this.lastRun < 300_000) return false;

    this.lastStarted = time;

    const club = await this.waitForClub();
    const row = await this.storedProgressIn(club);
    const { createdDateTimestamp: created } = club;
    const isRecent = created > now.minus({ days: 7 }).toMillis();
    const isNew = created < now.plus({ days: 1 }).toMillis() && (isRecent || !row);
    if (!isNew) return this.hasNotSeenMenu();

    const packs = await firstDefinedValue(this.attributes.hasAttribute('freeFolderAccess'));
    if (packs) {
      await this.offerFreeDrills(packs[0]?.value ?? '', club);
      return false;
    }

    this.lastRun = time;
    const slides = this.thisGetSlides(club);
    if (!row) {
      // The person will first be asked to finish the club's setup, which opens another page.
      if ((await this.clubSetup.pendingStep()) !== undefined) return false;
      const hasBranding = await firstDefinedValue(this.userActions.hasAction('hasBranding'));
      await this.waitUntilDialogsAreClosed();
      // If the person has changed to another club or started something else, the tour waits for the next start.
      if (this.account.clubService.getCurrentClub().club !== club.club || !this.isIdleAtHome()) return false;
      await this.open(hasBranding ? slides[0]?.label : '', true);
      return false;
    }

    const seen = row.value ? row.value.split(',') : [slides[0]?.label];
    const isThrough = !seen.includes('dismissed') && slides.every(({ label }) => seen.includes(label));
    return isThrough && this.hasNotSeenMenu();
  }

  async checkLastSeen(): Promise<void> {
    const before = this.lastSeenSubject.value;
    const club = await this.waitForClub();
    const row = await this.storedProgressIn(club);
    const isSameClub = this.account.clubService.getCurrentClub().club === club.club;
    // Ignore the stored slide if the person has seen another one in the meantime.
    if (!isSameClub || this.lastSeenSubject.value !== before) return;
    this.lastSeenSubject.next(row ? (row.value.split(',').at(-1) ?? '') : '');
  }

  /** The person's progress in this club, or false if they haven't seen any slide. */
  async checkAttribute(dravoVoucherId: number): Promise<UserAttribute | UserAttribute[] | false> {
    const rows = await firstDefinedValue(this.attributes.hasAttribute(progress));
    const rowsOfClub = rows ? rows.filter((row) => row.dravoVoucherId === dravoVoucherId) : [];
    const [first] = rowsOfClub;
    if (!first) return false;
    return rowsOfClub.length > 1 ? rowsOfClub : first;
  }

  /** Stores that a slide was seen. "dismissed" means that the person doesn't want to see more. */
  record(entry: string): Promise<void> {
    this.lastSeenSubject.next(entry);
    const club = this.account.clubService.getCurrentClub();
    const { userAccountId } = this.account.getCurrentUser();
    const recorded = this.lastSave.then(async () => {
      const row = await this.storedProgressIn(club);
      const entries = row?.value ? row.value.split(',') : [];
      if (entries.includes(entry)) return;
      await this.attributes.record({
        attributeId: row?.attributeId ?? -1,
        userAccountId,
        dravoVoucherId: club.dravoVoucherId,
        created: -1,
        edited: -1,
        name: progress,
        value: [...entries, entry].join(','),
      });
    });
    this.lastSave = recorded;
    return recorded;
  }

  /** Opens the tour after the slide with this label, or after the last one that was seen. */
  async open(label = '', force = false): Promise<void> {
    if (this.isOpen || this.router.url.includes('welcome')) return;
    this.isOpen = true;
    try {
      const club = await this.waitForClub();
      const withBranding = (label === 'branding' || force) && hasDefaultIcon(club);
      const slides = [...(withBranding ? [brandingSlide] : []), ...this.thisGetSlides(club)];
      const last = label || this.lastSeenSubject.value;
      const startIndex = slides.findIndex((slide) => slide.label === last) + 1;
      await this.modals.open(
        onboardingSlides,
        { tutSlides: slides, startIndex },
        { cssClass: 'fullHeight480' },
      );
    } finally {
      this.isOpen = false;
    }
  }

  private async offerFreeDrills(code: string, club: ClubRecord): Promise<void> {
    if (await firstDefinedValue(this.userActions.hasAction('shownFreeFolderPopUp'))) return;
    // A new founder may first be asked for their own details. This question can take a moment to appear.
    do {
      await this.waitUntilDialogsAreClosed();
      await wait(1000);
    } while (await this.topDialog());
    if (this.account.clubService.getCurrentClub().club !== club.club || !this.isIdleAtHome()) return;
    void this.folders.openFreeFolderModal(code, club);
    this.userActions.record('shownFreeFolderPopUp');
  }

  private async hasNotSeenMenu(): Promise<boolean> {
    return !(await firstDefinedValue(this.userActions.hasAction('seenAdminMenu')));
  }

  private async storedProgressIn({ dravoVoucherId }: ClubRecord): Promise<UserAttribute | undefined> {
    const found = await this.checkAttribute(dravoVoucherId);
    return found ? [found].flat()[0] : undefined;
  }

  private waitForClub(): Promise<ClubRecord> {
    return firstValueFrom(this.account.clubService.currentClub.pipe(filter(({ club }) => !!club)));
  }

  private isIdleAtHome(): boolean {
    const [page] = this.router.url.split(/[?#]/);
    return page === '/app/dashboard' && !isUserBusy();
  }

  /** Waits until all other alerts and modals are closed. */
  private async waitUntilDialogsAreClosed(): Promise<void> {
    for (let other = await this.topDialog(); other; other = await this.topDialog()) {
      await other.onDidDismiss();
      // The next alert may take a moment to appear.
      await wait(1000);
    }
  }

  private async topDialog(): Promise<HTMLIonAlertElement | HTMLIonModalElement | undefined> {
    await this.modals.whenAllOpened();
    return (await this.alerts.getTop()) ?? (await this.modalController.getTop());
  }
}

const hasDefaultIcon = ({ groupIcon }: ClubRecord) => isStockImage(groupIcon);
