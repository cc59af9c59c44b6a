/*
 * Offers a segment for the name format and two switches for details of it. The current state is
 * read from `settings`, and each handler compares the new value with it and emits a patch with
 * just the field that differs. The parent merges that patch and passes the settings back in, which
 * also updates the disabled switches and their labels.
 */
import { booleanAttribute, Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { NameFormat, VimblyNameSettings } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets the user choose how people's names are written on a post. */
@Component({
  selector: 'app-name-format',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-segment
      [value]="settings().nameFormat ?? 'surnames'"
      [attr.aria-label]="'Vimbly.builder.components.teamsheet.names' | translate"
      (ionChange)="setNameFormat($any($event.detail.value))"
    >
      @for (format of formats; track format) {
        <ion-segment-button [value]="format">
          <ion-label>{{ 'Vimbly.builder.components.teamsheet.' + format | translate }}</ion-label>
        </ion-segment-button>
      }
    </ion-segment>
    <ion-list>
      @for (row of switches; track row.field) {
        <ion-item>
          <ion-toggle
            [checked]="!!settings()[row.field]"
            [disabled]="settings().nameFormat === row.not"
            (ionChange)="setSwitch(row.field, $event.detail.checked)"
          >
            {{ 'Vimbly.builder.components.teamsheet.' + getSwitchLabel(row.field) | translate }}
          </ion-toggle>
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    ion-list {
      margin: 0;
    }
  `,
})
export class NameFormatComponent {
  /**
   * Without a `nameFormat`, the segment shows `surnames` as selected, and both switches are
   * enabled.
   */
  readonly settings = input.required<VimblyNameSettings>();
  /** While only forenames are shown, the switch for initials is labelled "Show surname initial". */
  readonly namesInitial = input(false, { transform: booleanAttribute });
  /**
   * Holds only the changed field, such as `{ showInitials: true }`, and not the complete settings.
   */
  readonly changed = output<VimblyNameSettings>();

  /**
   * The segment buttons appear in this order, and each value is also the end of its translation
   * key.
   */
  protected readonly formats: NameFormat[] = ['fullNames', 'forenames', 'surnames'];
  /** `not` is the name format for which a switch has no effect, so that it is disabled. */
  protected readonly switches = [
    { field: 'highlightSurname', not: 'forenames' },
    { field: 'showInitials', not: 'fullNames' },
  ] as const;

  /**
   * With `namesInitial` and the format `forenames`, `showInitials` gives `surnameInitial`. In all
   * other cases the field name itself is the label key.
   */
  protected getSwitchLabel(field: string): string {
    const showsSurnameInitial = this.namesInitial() && this.settings().nameFormat === 'forenames';
    return field === 'showInitials' && showsSurnameInitial ? 'surnameInitial' : field;
  }

  protected setNameFormat(nameFormat: NameFormat): void {
    // Skips a value that the settings already have, so that a change event without a real change
    // isn't passed on.
    if (nameFormat !== this.settings().nameFormat) {
      this.changed.emit({ nameFormat });
    }
  }

  protected setSwitch(field: 'highlightSurname' | 'showInitials', isOn: boolean): void {
    // A missing field counts as off, so switching to `false` emits nothing when the field was
    // never set.
    if (isOn !== !!this.settings()[field]) {
      this.changed.emit({ [field]: isOn });
    }
  }
}
