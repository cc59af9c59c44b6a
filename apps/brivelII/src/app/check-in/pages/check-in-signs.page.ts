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
        @for (sign of shown(); track sign) {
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

  protected readonly signs = signs;
  protected readonly shown = computed(() =>
    (Object.keys(signs) as CheckInSign[]).filter(
      (sign) => this.showEhParticipation() || !sign.startsWith('eh'),
    ),
  );
}
