import { booleanAttribute, Component, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { NameFormat, VimblyNameSettings } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';

/** The format of people's names on a post. */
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
  readonly settings = input.required<VimblyNameSettings>();
  /** The label says that the initial of the surname is shown after the forename. */
  readonly namesInitial = input(false, { transform: booleanAttribute });
  readonly changed = output<VimblyNameSettings>();

  protected readonly formats: NameFormat[] = ['fullNames', 'forenames', 'surnames'];
  /** The switches, each with the format for which it has no effect and is disabled. */
  protected readonly switches = [
    { field: 'highlightSurname', not: 'forenames' },
    { field: 'showInitials', not: 'fullNames' },
  ] as const;

  protected getSwitchLabel(field: string): string {
    const showsSurnameInitial = this.namesInitial() && this.settings().nameFormat === 'forenames';
    return field === 'showInitials' && showsSurnameInitial ? 'surnameInitial' : field;
  }

  protected setNameFormat(nameFormat: NameFormat): void {
    if (nameFormat !== this.settings().nameFormat) {
      this.changed.emit({ nameFormat });
    }
  }

  protected setSwitch(field: 'highlightSurname' | 'showInitials', isOn: boolean): void {
    if (isOn !== !!this.settings()[field]) {
      this.changed.emit({ [field]: isOn });
    }
  }
}
