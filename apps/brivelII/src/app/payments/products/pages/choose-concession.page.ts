/*
 * Offers the given concession types as a list of buttons, plus a form for a new name, and closes
 * the modal with the chosen text. A click in the list closes with that type's text directly. The
 * form goes through `addConcession`, which trims the entry and prefers the spelling of a type that
 * is already in the list. Nothing is saved here, and the opener receives only a string, not the id
 * of a type.
 */
import { Component, computed, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ConcessionType } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { concessionTextPrefix } from '../data/concession-rows';

/**
 * Lets a treasurer choose the reason for a lower price, such as "Student", or enter a new one. Closes with this text.
 */
@Component({
  selector: 'app-choose-concession',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="textPrefix() + 'chooseConcession' | translate" />
    <ion-content>
      @if (allConcessions().length) {
        <ion-list>
          @for (type of allConcessions(); track type.stripeConcessionId) {
            <ion-item button [detail]="false" (click)="close(type.concessionType)">
              <ion-label class="clip">{{ type.concessionType }}</ion-label>
            </ion-item>
          }
        </ion-list>
      }
      <form class="new" (submit)="addConcession($event)">
        <ion-input
          labelPlacement="stacked"
          autocapitalize="sentences"
          maxlength="60"
          [label]="textPrefix() + 'newConcession' | translate"
          [placeholder]="textPrefix() + 'newConcessionHint' | translate"
          [value]="name()"
          (ionInput)="name.set($event.detail.value ?? '')"
        />
        <ion-button type="submit" fill="outline" [disabled]="!trimmedName()">{{
          'productEditor.add' | translate
        }}</ion-button>
      </form>
    </ion-content>
  `,
  styles: `
    .new {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class ChooseConcessionPage extends ModalScreen<string> {
  readonly allConcessions = input.required<ConcessionType[]>();
  readonly productType = input.required<string>();

  protected readonly textPrefix = computed(() => concessionTextPrefix(this.productType()));

  protected readonly name = signal('');
  protected readonly trimmedName = computed(() => this.name().trim());

  protected addConcession(event: Event): void {
    // Without this, the browser would submit the form itself and load the page again.
    event.preventDefault();
    const name = this.trimmedName();
    // An entry of spaces only is trimmed to an empty text, which must not close the modal as if it
    // were a choice.
    if (!name) return;

    // Ignores upper and lower case: if "Student" is in the list, entering " student " closes with
    // "Student" and not with a second spelling of the same concession.
    const existingConcession = this.allConcessions().find(
      ({ concessionType }) => concessionType.toLowerCase() === name.toLowerCase(),
    );
    void this.close(existingConcession?.concessionType ?? name);
  }
}
