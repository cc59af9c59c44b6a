/*
 * Loads the club that belongs to the shortcode, lets the person read the terms and leads on to the
 * privacy page. Loading starts when the page is initialised and ends by setting a signal, unless
 * the person is sent on to the club's questions instead. Acceptance of the terms and the flag for
 * skipping the privacy page are kept in the shared register service, not in this page.
 */
import { Component, inject, input, type OnInit, signal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { OpenClub } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubEntranceService } from '../data/club-entrance.service';
import { ClubRegisterPreviewService } from '../data/club-register-preview.service';
import { ClubRegisterService } from '../data/club-register.service';
import { RegistrationDraftService } from '../data/registration-draft.service';
import { termsConditions } from '../registration.screens';

/** The first page for people who want to join a club. */
@Component({
  selector: 'app-club-register',
  imports: [ionic, ClubHeadComponent, TranslatePipe],
  templateUrl: './club-register.page.html',
  styleUrl: './club-register.page.css',
})
export class ClubRegisterPage implements OnInit {
  private readonly entrance = inject(ClubEntranceService);
  private readonly registrationDraft = inject(RegistrationDraftService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly clubRegister = inject(ClubRegisterService);

  readonly clubShortcode = input.required<string>();

  constructor() {
    // In an administrator's preview, this service reports the current page.
    inject(ClubRegisterPreviewService);
  }

  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /**
   * This is the service's own signal, not a copy, so setting it in `readTerms()` changes it there
   * too.
   */
  protected readonly hasAcceptedTerms = this.clubRegister.hasAcceptedTerms;
  protected readonly loading = new Task(() => this.loadClub());

  ngOnInit(): void {
    // Required inputs have no value in the constructor yet, so the shortcode can't be read earlier
    // than here.
    void this.loading.run();
  }

  private async loadClub(): Promise<void> {
    const clubCode = this.clubShortcode();
    // False if nothing was registered just now or if it was for another club, and the page then
    // loads as usual.
    const hasJustRegistered = this.clubRegister.getJustReg()?.lastClub === clubCode;
    if (hasJustRegistered) {
      // The person has returned here from the club's questions with the browser's back button.
      await this.navigation.navigateRoot('/registrationForm/membership');
      return;
    }

    const club = await this.entrance.loadClub(clubCode);
    // The draft is restored before the club is set below, so whatever reacts to `voucher` finds it
    // in place.
    if (club) {
      await this.registrationDraft.restoreAfterReload(clubCode);
    }
    this.voucher.set(club);
  }

  protected async readTerms(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    const answer = await this.modals.open(termsConditions, { noContinue: this.hasAcceptedTerms() });
    // Any other answer leaves the signal as it is, so closing the terms doesn't withdraw an
    // earlier agreement.
    if (answer === 'agree') {
      this.hasAcceptedTerms.set(true);
    }
  }

  /**
   * Clears the flag before navigating, because the privacy page leads straight back here while it
   * is true.
   */
  protected async next(): Promise<void> {
    // The person has come back to this page, so the notices have to be checked again.
    this.clubRegister.skipsPrivacyPage = false;
    await this.navigation.navigateForward(['/club/register', this.clubShortcode(), 'privacy']);
  }

  protected async leave(): Promise<void> {
    await this.navigation.navigateRoot('/');
  }
}
