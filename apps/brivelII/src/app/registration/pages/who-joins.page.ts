/*
 * Starts a registration by recording who it is for. On each entry the page loads the club for the
 * short code in the route, and its texts and the cut-off day for juniors are derived from that
 * club. The choice then sets up the registration object and opens the profile page, unless a
 * family has been entered already.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { needHelp } from '@app/sign-up/sign-up.screens';
import type { OpenClub } from '@common/wire/registration';
import type { ViewWillEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubRegisterService } from '../data/club-register.service';
import { RegistrationDraftService } from '../data/registration-draft.service';
import { juniorAgeCutOff } from '../data/start-page';
import { StepPaths } from '../data/step-paths';

/** Asks who wants to join: the person themselves, or somebody for whom they are the guardian. */
@Component({
  selector: 'app-page1',
  imports: [ionic, ClubHeadComponent, TranslatePipe],
  templateUrl: './who-joins.page.html',
  styleUrl: './who-joins.page.css',
})
export class Page1Page implements ViewWillEnter {
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly dates = inject(DateTimeService);
  private readonly registrationDraft = inject(RegistrationDraftService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);

  readonly clubShortcode = input('');

  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /** The texts that the club has chosen for this page. */
  protected readonly wording = computed(() => {
    const chosenWording = this.voucher()?.registrationSettings?.['startPageWording'];
    // Only these two values are accepted. A missing or unknown setting falls back to "usual", so
    // the result is always one of three known wordings.
    return chosenWording === 'forms' || chosenWording === 'players' ? chosenWording : 'usual';
  });
  /** The day that decides who is a junior. */
  protected readonly juniorCutOff = computed(() => {
    const club = this.voucher();
    if (!club) return undefined;

    const hasStandardWording = this.wording() === 'usual';
    // The formatter is passed in as a function, so the helper needs no access to the date service.
    return juniorAgeCutOff(club, hasStandardWording, (time, format) => this.dates.toFormat(time, format));
  });

  /**
   * Ionic can keep a page alive while others are on top of it, so loading happens on every entry
   * and not just once at creation.
   */
  async ionViewWillEnter(): Promise<void> {
    const code = this.clubShortcode();
    const club = await this.registrationDraft.loadClub(code);
    if (club) {
      this.voucher.set(club);
    } else {
      // Without a club, the person goes back to the club's first page, or to the start if the
      // route has no code either.
      await this.navigation.navigateRoot(code ? ['/club/register', code] : '/');
    }
  }

  protected async registerMyself(): Promise<void> {
    // This check must come before initRegObj, so that people who are already entered aren't
    // replaced by a new registration.
    if (this.clubRegister.hasEnteredFamily()) {
      await this.openFamilyPage();
      return;
    }

    this.clubRegister.initRegObj('myself');
    // Sets over18 to a defined value, which the sending page needs before it asks a minor for a
    // guardian. registerOther leaves it unset.
    this.clubRegister.extendRegObject({ over18: true });
    await this.openProfilePage();
  }

  protected async registerOther(): Promise<void> {
    if (this.clubRegister.hasEnteredFamily()) {
      await this.openFamilyPage();
      return;
    }

    this.clubRegister.initRegObj('other');
    await this.openProfilePage();
  }

  protected async needHelp(): Promise<void> {
    await this.modals.open(needHelp, { fromPage: 'club register page1' });
  }

  protected async back(): Promise<void> {
    const clubPage = ['/club/register', this.clubShortcode()];
    // Follows the same path that led here, so people don't land on a privacy page that was skipped
    // for them.
    const previousPage = this.clubRegister.skipsPrivacyPage ? clubPage : [...clubPage, 'privacy'];
    await this.navigation.navigateBack(previousPage);
  }

  /** Opens the list of the people who are entered already. Everybody else in the family can be added there. */
  private async openFamilyPage(): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), StepPaths.familyMembers]);
  }

  private async openProfilePage(): Promise<void> {
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), 'profile']);
  }
}
