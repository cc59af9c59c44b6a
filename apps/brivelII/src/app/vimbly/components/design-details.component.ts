/*
 * Shows one text field per entry of a design inside a panel that starts closed, plus a toggle for
 * the date suffix where a date and English ordinals apply. The component keeps no copy of the
 * edits: values come in through inputs, and each change leaves through `changed` as an object with
 * a single key. The parent has to merge that key into its own data and pass the result back.
 */
import { Component, inject, input, output, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';

export interface DesignField {
  /**
   * Key of the emitted change and identity of the row in the loop, so it has to be unique in the
   * list and differ from `dateSuffix`.
   */
  name: string;
  label: string;
  text: string;
  disabled?: boolean;
}

/** A part of the page that opens to edit the texts of a design and the format of its date. */
@Component({
  selector: 'app-design-details',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-item button [detail]="false" [attr.aria-expanded]="isOpen()" (click)="isOpen.set(!isOpen())">
        <ion-label>{{ 'Vimbly.first.details' | translate }}</ion-label>
        <ion-icon slot="end" [name]="isOpen() ? 'chevron-up' : 'chevron-down'" />
      </ion-item>
      @if (isOpen()) {
        @for (field of fields(); track field.name) {
          <ion-item>
            <ion-input
              labelPlacement="stacked"
              [label]="field.label | translate"
              [value]="field.text"
              [disabled]="!!field.disabled"
              (ionInput)="changeField(field.name, $event.detail.value)"
            />
          </ion-item>
        }
        @if (hasDate() && hasOrdinals) {
          <ion-item>
            <ion-toggle
              [checked]="dateSuffix()"
              (ionChange)="changed.emit({ dateSuffix: $event.detail.checked })"
            >
              {{ 'Vimbly.first.suffix' | translate }}
            </ion-toggle>
          </ion-item>
        }
      }
    </ion-list>
  `,
})
export class DesignDetailsComponent {
  readonly fields = input.required<readonly DesignField[]>();
  readonly hasDate = input(true);
  readonly dateSuffix = input(true);

  readonly changed = output<Record<string, string | boolean>>();

  protected readonly isOpen = signal(false);
  /**
   * Read once at creation, so a later change of language neither shows nor hides the toggle.
   */
  protected readonly hasOrdinals = inject(LanguageService).current() === 'en';

  protected changeField(name: string, text: string | null | undefined): void {
    // A missing value becomes an empty string, so listeners get text for a cleared field.
    this.changed.emit({ [name]: text ?? '' });
  }
}
