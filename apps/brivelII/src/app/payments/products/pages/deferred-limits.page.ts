import { Component, computed, inject, linkedSignal, resource } from '@angular/core';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NumberInputComponent } from '@app/shared/components/number-input.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fromMinorUnits, toMinorUnits } from '@common/money';
import { TranslatePipe } from '@ngx-translate/core';

/** The limits for clubs that haven't set any yet. */
const USUAL = { limit: 30, days: 60 };

/** Sets how much members can defer, and for how many days. */
@Component({
  selector: 'app-deferred-limits-modal',
  imports: [ionic, ModalHeadComponent, NumberInputComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'deferred.limits' | translate" />
    <ion-content>
      @if (latest.isLoading()) {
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
  private readonly held = this.account.clubService.getCurrentClub();

  /** Loads the club again, because another administrator may have changed the limits. */
  protected readonly latest = resource({
    loader: async () => {
      const fresh = await this.account.getLatestDravoVoucher(this.held.club);
      if (fresh && !((fresh.deferredPaymentLimit ?? 0) > 0)) {
        await this.saveLimits(USUAL.limit, USUAL.days);
      }
      return fresh || this.held;
    },
  });
  protected readonly currentClub = computed(() => (this.latest.hasValue() ? this.latest.value() : this.held));
  protected readonly paymentLimit = linkedSignal(
    () => Number(this.currentClub().deferredPaymentLimit) || USUAL.limit,
  );
  protected readonly currentLimit = computed(() =>
    String(toMinorUnits(Number(this.currentClub().deferredPaymentLimit) || USUAL.limit)),
  );
  protected readonly expiryDays = linkedSignal(() => this.currentClub().deferredPaymentDays || USUAL.days);
  protected readonly isValid = computed(
    () =>
      !this.latest.isLoading() &&
      this.paymentLimit() >= 1 &&
      Number.isInteger(this.expiryDays()) &&
      this.expiryDays() >= 1,
  );

  protected readonly save = new Task(async () => {
    const saved = await this.loader.withLoader(() => this.saveLimits(this.paymentLimit(), this.expiryDays()));
    // After an error, the modal stays open so that the user can try again.
    if (typeof saved !== 'string') {
      await this.close(true);
    }
  });

  protected toNumber(text: string | null | undefined): number {
    return Number(text || 0);
  }

  protected amountChanged(amount: number): void {
    this.paymentLimit.set(fromMinorUnits(amount));
  }

  private saveLimits(deferredPaymentLimit: number, deferredPaymentDays: number) {
    return this.account.updateClubWS({ deferredPaymentLimit, deferredPaymentDays }, this.held.club);
  }
}
