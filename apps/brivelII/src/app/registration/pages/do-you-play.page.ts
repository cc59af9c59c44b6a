/*
 * Asks whether the visitor plays and turns the answer into a registration that holds exactly one
 * person. A user with an account id sees buttons showing their own phone numbers; everybody else
 * gets a plain yes or no. Each answer starts the registration object in the shared club register
 * service again, stores a player or a guardian in it and then opens the matching details step. The
 * object therefore has to exist before the next page opens.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import { PhonePipe } from '@app/shared/pipes/phone.pipe';
import { fullName } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';
import { StepFrameComponent } from '../components/step-frame.component';
import { StepPage } from '../data/step-page';
import { StepPaths } from '../data/step-paths';

/** Asks whether the person plays. If the club already knows them, it asks whether the phone number is theirs. */
@Component({
  selector: 'app-page1a',
  imports: [ionic, PhonePipe, StepFrameComponent, TranslatePipe],
  template: `
    @if (voucher(); as club) {
      <app-step-frame
        [club]="club"
        [heading]="'clubRegPage1a.' + (contact() ? 'pleaseConfirm' : 'areYou') | translate"
        fromPage="club register page1a"
        (back)="goBackToStep('page1')"
      >
        @if (showSpinner()) {
          <ion-spinner />
        } @else if (contact()) {
          @for (who of ['Player', 'Guardian']; track who) {
            <ion-button expand="block" fill="outline" (click)="who === 'Player' ? player() : guardian()">
              @for (number of numbers(); track number) {
                {{ number | phone: club.countryCode }}{{ ' ' }}
              }
              {{ 'clubRegPage1a.isMyNumber' + who | translate }}
            </ion-button>
          }
        } @else {
          <ion-button expand="block" (click)="yes()">{{ 'clubRegPage1a.yes' | translate }}</ion-button>
          <ion-button expand="block" fill="outline" (click)="no()">{{
            'clubRegPage1a.no' | translate
          }}</ion-button>
        }
      </app-step-frame>
    }
  `,
})
export class Page1aPage extends StepPage {
  /**
   * With requireSync, toSignal throws unless the observable emits at once on subscription. In
   * return, user() is never undefined and can be read without a check.
   */
  private readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  protected readonly showSpinner = signal(false);
  /**
   * The user object exists even when nobody is signed in, so the account id decides. Without an id
   * this is undefined, and the template falls back to the yes and no buttons.
   */
  protected readonly contact = computed(() => (this.user().userAccountId ? this.user() : undefined));
  /** The phone numbers of the signed-in person. Deleted numbers contain "del". */
  protected readonly numbers = computed(() => {
    // A missing contact or phone list gives an empty list. The order is kept, because
    // detailsOfUser() takes the first remaining number.
    const numbers = (this.contact()?.mobiles ?? []).map(({ number }) => number);
    return numbers.filter((number) => !number.includes('del'));
  });

  override async ionViewWillEnter(): Promise<void> {
    // This page can be the first one, so there may be no registration yet.
    if (!this.clubRegister.getRegObj()) {
      // The value 'myself' is provisional: each of the four answers calls initRegObj again with
      // its own value.
      this.clubRegister.initRegObj('myself');
    }
    await super.ionViewWillEnter();
  }

  protected showStep(): void {
    // registerPlayer() leaves the spinner on when it opens the next step, so it is switched off
    // here to bring the buttons back.
    this.showSpinner.set(false);
  }

  protected async yes(): Promise<void> {
    await this.registerPlayer('myself', this.clubRegister.newPerson());
  }

  protected async no(): Promise<void> {
    await this.registerPlayer('other', this.clubRegister.newPerson());
  }

  protected async player(): Promise<void> {
    await this.registerPlayer('myself', this.detailsOfUser());
  }

  protected async guardian(): Promise<void> {
    // The signed-in person becomes the guardian, so the registration is for somebody else and has
    // no player from this step yet.
    this.clubRegister.initRegObj('other');
    this.clubRegister.extendRegObject({ guardians: [this.detailsOfUser()] });
    await this.openStep(StepPaths.guardianDetails);
  }

  private async registerPlayer(registered: 'myself' | 'other', person: RegistrationPerson): Promise<void> {
    this.showSpinner.set(true);
    this.clubRegister.initRegObj(registered);
    this.clubRegister.extendRegObject({ players: [person] });
    await this.openStep(StepPaths.playerDetails);
  }

  /**
   * Starts from a blank person, so fields that aren't copied keep their defaults; the spread must
   * come first or it would overwrite the copied values. A missing birthday or phone number becomes
   * an empty string.
   */
  private detailsOfUser(): RegistrationPerson {
    const { userAccountId, userHash, firstName, lastName, email, dob, gender } = this.user();
    return {
      ...this.clubRegister.newPerson(),
      userAccountId,
      userHash,
      firstName,
      lastName,
      email,
      gender,
      fullName: fullName({ firstName, lastName }),
      dateOfBirth: dob ?? '',
      mobileNumber: this.numbers()[0] ?? '',
    };
  }
}
