/*
 * Shows the parent's list and reports taps as positions in it, without changing the list itself.
 * Editing is reported at once, while removal first goes through a confirmation. The parent has to
 * act on both outputs and pass in the new list.
 */
import { Component, inject, input, output } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ionic } from '@app/shared/ionic';
import type { RegistrationPerson } from '@common/wire/registration';
import { TranslatePipe } from '@ngx-translate/core';

/** Lists the people who are already entered, with buttons to edit or remove them. */
@Component({
  selector: 'app-entered-people',
  imports: [ionic, TranslatePipe],
  template: `
    <div class="card list">
      @for (person of people(); track $index) {
        <div class="row">
          <strong class="clip">{{ person.fullName }}</strong>
          <ion-button
            fill="clear"
            [attr.aria-label]="'createProfilePage.edit' | translate: { name: person.firstName }"
            (click)="edit.emit($index)"
            >{{ 'clubRegPage5.edit' | translate }}</ion-button
          >
          <ion-button
            fill="clear"
            color="danger"
            [attr.aria-label]="'createProfilePage.remove' | translate: { name: person.firstName }"
            (click)="askToRemove(person, $index)"
            >{{ 'createProfilePage.removeYes' | translate }}</ion-button
          >
        </div>
      }
    </div>
  `,
  styles: `
    .row {
      display: flex;
      align-items: center;
      padding: var(--space-2) var(--space-2) var(--space-2) var(--space-4);
    }
    strong {
      flex: 1;
    }
  `,
})
export class EnteredPeopleComponent {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  /**
   * Rows are tracked by position, so two people with the same name still get separate rows. An
   * empty list leaves an empty card.
   */
  readonly people = input.required<readonly RegistrationPerson[]>();
  /** The index of the person to edit. */
  readonly edit = output<number>();
  /**
   * The index of the person to remove, sent only after the confirmation.
   */
  readonly remove = output<number>();

  protected async askToRemove({ firstName: name }: RegistrationPerson, index: number): Promise<void> {
    // The question is translated here because it contains the person's first name. The other two
    // texts are passed as keys.
    const isConfirmed = await this.alerts.confirm(
      this.language.text('createProfilePage.removeAsk', { name }),
      'createProfilePage.removeText',
      'createProfilePage.removeYes',
    );
    if (isConfirmed) {
      // This index dates from the tap, so the list must keep its order while the question is open.
      this.remove.emit(index);
    }
  }
}
