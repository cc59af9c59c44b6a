import { Component, input, linkedSignal } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonInput } from '@ionic/angular/ion-input';
import { TranslatePipe } from '@ngx-translate/core';

/** Where somebody plays in a match. */
@Component({
  selector: 'app-edit-position',
  imports: [IonButton, IonContent, IonInput, TranslatePipe],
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

  protected readonly text = linkedSignal(() => this.currentValue());

  protected save(event: Event, text: string): void {
    event.preventDefault();
    void this.close(text);
  }
}
