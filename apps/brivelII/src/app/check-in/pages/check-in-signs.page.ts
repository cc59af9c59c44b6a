/*
 * Explains the icons of the check-in list in a modal that returns no result. The entries come from
 * the shared `signs` map, whose keys give both the icon and the end of the translation key. A sign
 * added to that map therefore appears here too, and needs a text under `manageClub.kestro.signs.`.
 */
import { Component, computed, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { type CheckInSign, signs } from '../components/check-in-row.component';

@Component({
  selector: 'app-check-in-signs',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'manageClub.kestro.key' | translate" />
    <ion-content>
      <ul>
        @for (sign of shownSigns(); track sign) {
          <li><ion-icon [name]="signs[sign]" /> {{ 'manageClub.kestro.signs.' + sign | translate }}</li>
        }
      </ul>
    </ion-content>
  `,
  styles: `
    ul {
      display: grid;
      gap: var(--space-3);
    }
    li {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }
  `,
})
export class CheckInSignsPage extends ModalScreen<void> {
  readonly showEhParticipation = input.required<boolean>();

  /**
   * Templates can only reach members of the class, so the imported map is exposed here.
   */
  protected readonly signs = signs;
  /** The signs to explain. Those that begin with "eh" are only for hockey clubs. */
  protected readonly shownSigns = computed(() => {
    // `Object.keys` returns plain strings, so the cast restores the key type.
    const allSigns = Object.keys(signs) as CheckInSign[];
    return allSigns.filter((sign) => this.showEhParticipation() || !sign.startsWith('eh'));
  });
}
