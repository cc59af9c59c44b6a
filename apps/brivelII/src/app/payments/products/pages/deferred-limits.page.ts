/*
 * Shows a form for the two limits on deferred payments: an amount and a number of days. It loads
 * the club again first, and the editable values are linked to that record, with defaults where a
 * limit is missing. Saving sends both values together and closes the modal with `true`, which
 * tells the opener that the limits have changed.
 */
import { Component, computed, inject, linkedSignal, resource } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { SelectTextDirective } from '@app/shared/directives/select-text.directive';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** The limits for clubs that haven't set any yet. */
const DEFAULT_LIMITS = { limit: 30, days: 60 };

/** Sets how much members can defer, and for how many days. */
@Component({
  selector: 'app-deferred-limits-modal',
  imports: [ionic, ModalHeadComponent, NumberInputComponent, SelectTextDirective, TranslatePipe],
  template: `
    <app-modal-head [title]="'deferred.limits' | translate" />
    <ion-content>
      @if (latestClub.isLoading()) {
        <ion-skeleton-text />
      } @else {
        <div class="fields">
          <span class="soft">{{ 'deferred.most' | translate }}</span>
          <app-number-input
            [currency]="currentClub().currency || 'gbp'"
            [amount]="currentLimit()"
            (amountEntered)="amountChanged($event)"
          />
        </div>
        <ion-input
          appSelectText
          type="number"
          inputmode="numeric"
          min="1"
          labelPlacement="stacked"
          [label]="'deferred.days' | translate"
          [value]="expiryDays()"
          (ionInput)="expiryDays.set(toNumber($event.detail.value))"
        />
        <p class="soft">{{ 'deferred.limitsExplain' | translate }}</p>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!isValid() || save.running()" (click)="save.run()">{{
          'productEditor.save' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: './product-steps.css',
})
export class DeferredLimitsModalComponent extends ModalScreen<boolean> {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);
  /**
   * Taken once, so that loading and saving concern the same club even if the current club changes
   * meanwhile.
   */
  private readonly initialClub = this.account.clubService.getCurrentClub();

  /** Loads the club again, because another administrator may have changed the limits. */
  protected readonly latestClub = resource({
    loader: async () => {
      const latestClub = await this.account.getLatestDravoVoucher(this.initialClub.club);
      // A missing limit counts as 0. Such a club gets the defaults stored as soon as the modal
      // opens, and the form waits for that because the loader does.
      const hasNoLimit = latestClub && !((latestClub.deferredPaymentLimit ?? 0) > 0);
      if (hasNoLimit) {
        await this.saveLimits(DEFAULT_LIMITS.limit, DEFAULT_LIMITS.days);
      }
      // Without a newer record, the form works with the club that was known when the modal opened.
      return latestClub || this.initialClub;
    },
  });
  /**
   * Checking `hasValue` first matters, because reading the value of a failed resource throws.
   */
  protected readonly currentClub = computed(() =>
    this.latestClub.hasValue() ? this.latestClub.value() : this.initialClub,
  );
  /**
   * The user can overwrite this value, but it starts again from the club's record whenever
   * `currentClub` changes. It is in major units, unlike the amount in the input.
   */
  protected readonly paymentLimit = linkedSignal(
    () => Number(this.currentClub().deferredPaymentLimit) || DEFAULT_LIMITS.limit,
  );
  /**
   * Derived from the club and not from `paymentLimit`, so what the user types isn't written back
   * into the input while typing.
   */
  protected readonly currentLimit = computed(() =>
    String(toMinorUnits(Number(this.currentClub().deferredPaymentLimit) || DEFAULT_LIMITS.limit)),
  );
  protected readonly expiryDays = linkedSignal(
    () => this.currentClub().deferredPaymentDays || DEFAULT_LIMITS.days,
  );
  /**
   * Rejects 0, which is what an emptied days field becomes, as well as fractions such as 1.5 and
   * text that gives NaN.
   */
  protected readonly isValid = computed(
    () =>
      !this.latestClub.isLoading() &&
      this.paymentLimit() >= 1 &&
      Number.isInteger(this.expiryDays()) &&
      this.expiryDays() >= 1,
  );

  protected readonly save = new Task(async () => {
    const result = await this.loader.withLoader(() =>
      this.saveLimits(this.paymentLimit(), this.expiryDays()),
    );
    // `saveLimits` reports a failure as a text instead of throwing, so the type of the result
    // tells the two outcomes apart.
    const hasFailed = typeof result === 'string';
    // After an error, the modal stays open so that the user can try again.
    if (!hasFailed) {
      await this.close(true);
    }
  });

  protected toNumber(text: string | null | undefined): number {
    return Number(text || 0);
  }

  protected amountChanged(amount: number): void {
    // The input reports minor units, whereas the limit is kept and saved in major units.
    this.paymentLimit.set(fromMinorUnits(amount));
  }

  /** Returns the saved club, or the reason why the limits weren't saved. */
  private saveLimits(
    deferredPaymentLimit: number,
    deferredPaymentDays: number,
  ): Promise<ClubRecord | string> {
    // Both limits go out in one update, so the amount and the days can't be saved separately.
    const { club } = this.initialClub;
    return this.account.updateClubWS({ deferredPaymentLimit, deferredPaymentDays }, club);
  }
}
