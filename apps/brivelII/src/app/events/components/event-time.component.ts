import { Component, computed, inject, input, linkedSignal, output, viewChild } from '@angular/core';
import { openDatePicker } from '@app/platform/data/date-picker';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { hasPhysicalKeyboard } from '@app/platform/data/physical-keyboard';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';

const FIELD_CREATION_MS = 100;

/** A field for one of the times of an event, such as its start. Until the time is set, this is a button. */
@Component({
  selector: 'app-event-time',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isSet()) {
      <ion-item>
        <ion-input
          type="time"
          [label]="label()"
          [value]="timeText()"
          (ionInput)="onTimeTyped($event.detail.value)"
        />
        <ion-button
          slot="end"
          fill="clear"
          [attr.aria-label]="'events.editEvent.clearTime' | translate: { name: label() }"
          (click)="cleared.emit()"
        >
          <ion-icon slot="icon-only" name="close-circle-outline" />
        </ion-button>
      </ion-item>
    } @else {
      <ion-item button [detail]="false" (click)="addTime()">
        <ion-label>{{ label() }}</ion-label>
        <span slot="end" class="soft">{{ 'events.editEvent.tbc' | translate }}</span>
      </ion-item>
    }
  `,
  styles: `
    :host {
      display: block;
    }
    ion-input {
      --date-position: end;
      text-align: end;
    }
  `,
})
export class EventTimeComponent {
  private readonly dates = inject(DateTimeService);

  readonly label = input.required<string>();
  /** The time, or -1 if it isn't set. */
  readonly time = input.required<number>();
  readonly added = output();
  readonly cleared = output();
  /** Emits a time such as "14:30" while it is being typed. */
  readonly changed = output<string>();

  private readonly timeField = viewChild(IonInput);
  protected readonly isSet = computed(() => this.time() > 0);
  protected readonly timeText = computed(() => this.dates.fromMillis(this.time()).toFormat('HH:mm'));

  /** The last typed time, which may be newer than `time`: the form updates `time` a moment later. */
  private readonly lastTypedTime = linkedSignal(() => this.timeText());

  protected addTime(): void {
    this.added.emit();
    // Wait until the field is drawn.
    setTimeout(() => void this.openTimeField(), FIELD_CREATION_MS);
  }

  private async openTimeField(): Promise<void> {
    const input = await this.timeField()?.getInputElement();
    input?.focus();
    // On a phone, open the clock in which people choose a time. With a physical keyboard, they type it, and the clock
    // would cover the field.
    if (!hasPhysicalKeyboard()) {
      openDatePicker(input);
    }
  }

  protected onTimeTyped(value: string | number | null | undefined): void {
    const isNewTime = typeof value === 'string' && value !== '' && value !== this.lastTypedTime();
    if (!isNewTime) return;

    this.lastTypedTime.set(value);
    this.changed.emit(value);
  }
}
