/*
 * Fills a modal with a translated notice about a planned restart, and closes it without a result
 * when the button is pressed. The object from `when` is passed to the translation as its
 * parameters, so the names `day`, `time` and `minutes` must match the placeholders in the
 * translated texts.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { RestartWarning } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** Announces when the server will be unavailable, and for how long. */
@Component({
  selector: 'app-restart-warning',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <div class="empty">
        <ion-icon name="construct-outline" />
        <h1>{{ 'restartWarning.title' | translate }}</h1>
        <p>{{ 'restartWarning.text' | translate: when() }}</p>
        <ion-button (click)="close()">{{ 'restartWarning.ok' | translate }}</ion-button>
      </div>
    </ion-content>
  `,
  styles: `
    ion-icon {
      font-size: 56px;
    }
  `,
})
export class RestartWarningComponent extends ModalScreen<void> {
  private readonly dates = inject(DateTimeService);

  readonly restartWarning = input.required<RestartWarning>();

  /**
   * Splits one start time into two texts, for example "Monday 3 June" and "9:05". The duration is
   * passed on unchanged.
   */
  protected readonly when = computed(() => {
    const { startTime, duration } = this.restartWarning();
    return {
      day: this.dates.toFormat(startTime, 'cccc d LLLL'),
      time: this.dates.toFormat(startTime, 'H:mm'),
      minutes: duration,
    };
  });
}
