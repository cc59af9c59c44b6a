import { Component, computed, inject, input, linkedSignal, output, viewChild } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { hasPhysicalKeyboard } from '@app/platform/data/physical-keyboard';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';

/** One of the times of an event, such as its start, with a button to add it. */
@Component({
  selector: 'app-event-time',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isSet()) {
      <ion-item>
        <ion-input type="time" [label]="label()" [value]="text()" (ionInput)="typed($event.detail.value)" />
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
      <ion-item button [detail]="false" (click)="add()">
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

  private readonly field = viewChild(IonInput);
  protected readonly isSet = computed(() => this.time() > 0);
  protected readonly text = computed(() => this.dates.fromMillis(this.time()).toFormat('HH:mm'));

  /** The last typed time. A second digit may follow before the form has updated `time`. */
  private readonly latest = linkedSignal(() => this.text());

  protected add(): void {
    this.added.emit();
    // The field appears only after a moment.
    setTimeout(async () => {
      const input = await this.field()?.getInputElement();
      input?.focus();
      // Phones open their own clock. With a physical keyboard, it would cover the field and take what people type.
      if (hasPhysicalKeyboard()) return;
      try {
        input?.showPicker();
      } catch {
        // Some browsers open the clock only after a tap on the field itself.
      }
    }, 100);
  }

  protected typed(value: string | number | null | undefined): void {
    if (typeof value !== 'string' || !value || value === this.latest()) return;
    this.latest.set(value);
    this.changed.emit(value);
  }
}
