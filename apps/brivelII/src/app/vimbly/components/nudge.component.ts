import { booleanAttribute, Component, input, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * A slider with buttons for small steps, which are also easy to use with gloves. The value always stays between `min`
 * and `max`.
 */
@Component({
  selector: 'app-nudge',
  imports: [ionic, TranslatePipe],
  template: `
    <span>
      {{ label() }}
      @if (explained()) {
        <button
          type="button"
          [attr.aria-label]="'Vimbly.builder.about' | translate: { label: label() }"
          (click)="explain.emit($event)"
        >
          <ion-icon name="information-circle-outline" />
        </button>
      }
    </span>
    <output>{{ round(value()) }}{{ unit() }}</output>
    <div>
      <ion-button
        fill="clear"
        [attr.aria-label]="'Vimbly.builder.less' | translate: { label: label() }"
        [disabled]="disabled() || value() <= (buttonMin() ?? min())"
        (click)="changeBy(-stepSize())"
      >
        <ion-icon slot="icon-only" name="remove" />
      </ion-button>
      <ion-range
        [min]="min()"
        [max]="max()"
        [step]="sliderStepSize() || stepSize()"
        [value]="value()"
        [disabled]="disabled()"
        [aria-label]="label()"
        (ionInput)="setFromSlider($event.detail.value)"
      />
      <ion-button
        fill="clear"
        [attr.aria-label]="'Vimbly.builder.more' | translate: { label: label() }"
        [disabled]="disabled() || value() >= (buttonMax() ?? max())"
        (click)="changeBy(stepSize())"
      >
        <ion-icon slot="icon-only" name="add" />
      </ion-button>
    </div>
  `,
  styleUrl: './nudge.component.css',
})
export class NudgeComponent {
  readonly label = input.required<string>();
  readonly value = input.required<number>();
  readonly min = input(0);
  readonly max = input(100);
  /** The limits of the buttons, if they are narrower than those of the slider. */
  readonly buttonMin = input<number>();
  readonly buttonMax = input<number>();
  readonly stepSize = input(1);
  readonly sliderStepSize = input<number>();
  readonly unit = input('');
  readonly disabled = input(false);

  /** Shows a button that explains the value. */
  readonly explained = input(false, { transform: booleanAttribute });

  readonly changed = output<number>();
  readonly explain = output<Event>();

  protected readonly round = (value: number) => Math.round(value * 100) / 100;

  /**
   * Changes the value with a button. A value that was set beyond the buttons' limits with the slider doesn't jump back.
   */
  protected changeBy(change: number): void {
    const currentValue = this.value();
    const lowestValue = Math.min(this.buttonMin() ?? this.min(), currentValue);
    const highestValue = Math.max(this.buttonMax() ?? this.max(), currentValue);
    const newValue = Math.min(Math.max(currentValue + change, lowestValue), highestValue);
    this.emitIfChanged(newValue);
  }

  protected setFromSlider(value: number | { lower: number; upper: number }): void {
    this.emitIfChanged(value as number);
  }

  private emitIfChanged(value: number): void {
    if (value !== this.value()) {
      this.changed.emit(this.round(value));
    }
  }
}
