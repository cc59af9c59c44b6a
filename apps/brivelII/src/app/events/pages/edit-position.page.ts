/*
 * Shows one text field for at most 40 characters and returns its text as the modal's result on
 * submit, so the opener has to store it.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks for a player's position in a match. */
@Component({
  selector: 'app-edit-position',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <form (submit)="save($event, text())">
        <ion-input
          autofocus
          labelPlacement="stacked"
          maxlength="40"
          [label]="'selectionManager.position' | translate"
          [value]="text()"
          (ionInput)="text.set($event.detail.value ?? '')"
        />
        <ion-button type="submit" expand="block">{{ 'Save' | translate }}</ion-button>
      </form>
    </ion-content>
  `,
  styles: `
    form {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class EditPositionComponent extends ModalScreen<string> {
  readonly currentValue = input('');

  /**
   * A writable copy of `currentValue`: typing changes only this signal, but a new input value
   * replaces what was typed.
   */
  protected readonly text = linkedSignal(() => this.currentValue());

  protected save(event: Event, text: string): void {
    // Without this, the browser would submit the form itself and load the page again.
    event.preventDefault();
    void this.close(text);
  }
}
