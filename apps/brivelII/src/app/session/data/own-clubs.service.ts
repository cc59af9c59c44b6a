import { inject, Injector, Service } from '@angular/core';
import { Router } from '@angular/router';
import { DeviceFilesService, RESOURCE_FOLDER } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import type { ClubRecord, SignedIn } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { ReplaySubject } from 'rxjs';
import { closeAllModals } from './close-all-modals';
import { mergeClubRecord } from './club-record';
import { ClubService } from './club.service';
import { forwardNavigation, pagesWithoutClub } from './page-after-sign-in.service';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

/** Matches pages that were opened from one of the tabs, such as an event. */
const pageWithinTab = /^\/app\/[^/?]+\/./;

/** Updates the list of the clubs in which the signed-in person is a member. */
@Service()
export class OwnClubsService {
  private readonly clubs = inject(ClubService);
  private readonly files = inject(DeviceFilesService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  /**
   * When the person last used each club. Only the device knows this, so it is remembered here while the app signs out
   * and in again.
   */
  private clubLastUsedTimes = new Map<string, number | undefined>();

  /** Emits a club to which the person was added while they were using the app. */
  readonly newClub = new ReplaySubject<ClubRecord>(1);

  rememberWhenClubsWereUsed(): void {
    const clubs = this.clubs.getClubs();
    this.clubLastUsedTimes = new Map(clubs.map(({ club, clubLastUsed }) => [club, clubLastUsed]));
  }

  /** Without `lastClubCode`, the person stays in the current club. */
  updateClubs(sentClubs: SignedIn['dravoVouchers'], lastClubCode: string): void {
    const previousClubs = new Map(this.clubs.getClubs().map((club) => [club.club, club]));
    const clubs = sentClubs.map((sentClub) => ({
      clubLastUsed: this.clubLastUsedTimes.get(sentClub.club),
      ...mergeClubRecord(previousClubs.get(sentClub.club), sentClub),
    }));
    this.announceNewClub(clubs, previousClubs);
    const currentClub = this.clubs.getCurrentClub();
    this.clubs.nextAllClubs(clubs, lastClubCode || currentClub.club);
    const wasMember = previousClubs.has(currentClub.club);
    const isStillMember = clubs.some(({ club }) => club === currentClub.club);
    if (wasMember && !isStillMember) {
      void this.handleRemovalFromClub(currentClub);
    }
    const formerClubs = [...previousClubs.keys()].filter((code) => !clubs.some(({ club }) => club === code));
    if (formerClubs.length) {
      this.deleteDataOfFormerClubs(formerClubs);
    }
    const removesOtherClubs = true;
    void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs }, removesOtherClubs);
  }

  private deleteDataOfFormerClubs(clubs: string[]): void {
    void this.store.deleteFormerClubs(clubs);
    // Nothing says to which club a picture belongs, so the copies of all pictures are deleted. The app loads those of the
    // other clubs again.
    this.files.remove('data', RESOURCE_FOLDER).catch(() => undefined);
  }

  private announceNewClub(clubs: ClubRecord[], previousClubs: ReadonlyMap<string, ClubRecord>): void {
    const isFirstSync = !previousClubs.size;
    const newClub = clubs.find(({ club }) => !previousClubs.has(club));
    if (newClub && !isFirstSync) {
      this.newClub.next(newClub);
    }
  }

  /** Called when the person was removed from the club that is open. */
  private async handleRemovalFromClub({ title }: ClubRecord): Promise<void> {
    // On a club's tablet, visitors go on checking in, whoever is signed in there.
    const isOnPublicPage = pagesWithoutClub.test(location.pathname);
    if (isOnPublicPage) return;

    // Open dialogs are closed, because an answer in them would go to the next club.
    void closeAllModals(this.injector);
    const isInAnyClub = this.clubs.getClubs().length > 0;
    const mayShowPreviousClub = pageWithinTab.test(this.router.url);
    if (!isInAnyClub) {
      void this.openPageToJoinClub();
    } else if (mayShowPreviousClub) {
      void this.navigation.navigateRoot('/app/dashboard');
    }
    // The club's name is inserted into this text, so the text has to be loaded first.
    await this.language.loadAllTexts();
    const text = this.language.text('session.notLinked', { club: title });
    void this.toasts.presentToastWithOptions(text, 'session.takenOut');
  }

  /** Opens the welcome page, where the person can join or create another club. */
  private async openPageToJoinClub(): Promise<void> {
    const openPage = () => this.navigation.navigateRoot('/welcome', forwardNavigation);
    const hasOpened = await openPage();
    // A tap at this moment can cancel the navigation. It is then repeated, because all other pages need a club.
    const wasCancelledByTap = !hasOpened;
    if (wasCancelledByTap) {
      await openPage();
    }
  }
}
