/*
 * Loads a club's charity number from the Gift Aid agency, lets the user edit it, and shows whether
 * the agency has accepted it. Three tasks do the work: loading fills the field and the accepted
 * number, saving stores the typed number and then starts the check, and the check can also run
 * alone. They share two signals, the typed text and the accepted number, and the status comes from
 * comparing these. The form stays hidden until loading has succeeded once.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { SwiftAidApiService } from '@app/payments/checkout/data/swift-aid-api.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';

/** Connects a British club with the agency that claims tax back on donations. */
@Component({
  selector: 'app-club-sign-up',
  imports: [ionic, LoadingStateComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [backButton]="true"
        defaultHref="/app/fundraising"
        [title]="'clubGiftAid.title' | translate"
      />
    </ion-header>
    <ion-content>
      <p>{{ 'clubGiftAid.text' | translate }}</p>
      @if (isLoaded()) {
        <ion-list>
          <ion-item>
            <ion-icon
              slot="start"
              aria-hidden="true"
              [class.yes]="warranted()"
              [name]="warranted() ? 'checkmark-circle' : 'ellipse-outline'"
            />
            <ion-label role="status">{{
              'clubGiftAid.' + (warranted() ? 'warranted' : 'notWarranted') | translate
            }}</ion-label>
          </ion-item>
        </ion-list>
        <ion-input
          required
          fill="outline"
          labelPlacement="stacked"
          autocapitalize="characters"
          [label]="'clubGiftAid.charityId' | translate"
          [value]="charityId()"
          (ionInput)="charityId.set($event.detail.value ?? '')"
        />
        @if (saveCharityId.error() || checkCharityId.error(); as error) {
          <p class="error" role="alert">{{ error }}</p>
        }
        <ion-button
          expand="block"
          [disabled]="!charityId().trim() || saveCharityId.running()"
          (click)="saveCharityId.run()"
          >{{ 'clubGiftAid.update' | translate }}</ion-button
        >
        <ion-button
          expand="block"
          fill="outline"
          [disabled]="!charityId().trim() || checkCharityId.running()"
          (click)="checkCharityId.run()"
          >{{ 'clubGiftAid.getWarranted' | translate }}</ion-button
        >
      } @else if (loadCharityId.error()) {
        <div class="card"><app-loading-state [value]="false" (retry)="loadCharityId.run()" /></div>
      } @else {
        <app-loading-state [value]="undefined" />
      }
      @if (loginUrl) {
        <ion-button expand="block" fill="outline" (click)="openLogin()">{{
          'clubGiftAid.login' | translate
        }}</ion-button>
      }
      <p class="soft">55422</p>
    </ion-content>
  `,
  styles: `
    .yes {
      color: var(--yes);
    }
    .error {
      color: var(--no);
    }
  `,
})
export class ClubSignUpComponent {
  private readonly api = inject(SwiftAidApiService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly toasts = inject(ToastService);

  protected readonly loginUrl = Environment.giftAid.login;
  /** Whether the club's data have loaded from the agency that claims tax back. */
  protected readonly isLoaded = signal(false);
  /**
   * The text in the field as typed, including spaces. Whatever compares or sends it trims it
   * first.
   */
  protected readonly charityId = signal('');
  /** The club's number as a charity, once the agency that claims tax back has accepted it. */
  private readonly warrantedId = signal('');
  /**
   * Compares instead of storing a flag, so that an edit removes the tick at once. If 'AB12' was
   * accepted, typing 'AB123' gives false, and deleting the 3 gives true again without a new
   * request.
   */
  protected readonly warranted = computed(
    () => !!this.warrantedId() && this.charityId().trim() === this.warrantedId(),
  );

  ionViewWillEnter(): void {
    // If the user returns from another tab, the text that they have typed stays.
    if (!this.isLoaded()) {
      // Runs again on a later visit if loading failed, because `isLoaded` is then still false.
      void this.loadCharityId.run();
    }
  }

  protected readonly loadCharityId = new Task(async () => {
    const { attributes = [], getWarranted } = await this.api.getCharityId();
    // The last attribute counts: with the values 'A1' and 'B2', the field shows 'B2'. Without
    // attributes it starts empty.
    const charityId = attributes.at(-1)?.value ?? '';
    const isAccepted = getWarranted?.warranted;
    this.charityId.set(charityId);
    this.warrantedId.set(isAccepted ? charityId.trim() : '');
    // Must come last. If the request fails, this line isn't reached, and the page offers a retry
    // instead of an empty form that could be saved.
    this.isLoaded.set(true);
  });

  protected readonly saveCharityId = new Task(async () => {
    await this.api.setCharityId(this.charityId().trim());
    void this.toasts.presentToast('clubGiftAid.saved');
    // A saved number isn't accepted yet, so the status is requested right after saving. If saving
    // throws, neither the toast nor the check follows.
    await this.checkCharityId.run();
  });

  protected readonly checkCharityId = new Task(async () => {
    // Read once, before the request. If the user types on while waiting, the answer is still
    // stored for the number that was asked about, and `warranted` stays false for the new text.
    const charityId = this.charityId().trim();
    const { getWarranted } = await this.api.getWarranted(charityId);
    const isAccepted = getWarranted.warranted;
    // A refusal also clears a number that was accepted before.
    this.warrantedId.set(isAccepted ? charityId : '');
  });

  protected openLogin(): void {
    void this.browser.openUrl(this.loginUrl);
  }
}
