/*
 * Shows one section for each explained field of a registration step. The inputs determine a list
 * of keys, and each key selects three translations: heading, reason and audience. Reason and
 * audience are bound as HTML through the `html` mode of the pipe, so markup in those texts takes
 * effect, while the heading is plain text. The modal hands no result back.
 */
import { Component, computed, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { explainedFieldsOnStep } from '../data/explained';

/** Explains why the club asks for the data on a step, and who will see it. */
@Component({
  selector: 'app-privacy-info-modal',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'privacyInfo.title' | translate" />
    <ion-content>
      @for (item of items(); track item) {
        <section>
          <h2>{{ 'privacyInfo.' + item + '.heading' | translate }}</h2>
          <div [innerHTML]="'privacyInfo.' + item + '.reason' | translate | safe: 'html'"></div>
          <p class="who">
            <ion-icon name="person-outline" size="small" />
            <span [innerHTML]="'privacyInfo.' + item + '.audience' | translate | safe: 'html'"></span>
          </p>
        </section>
      }
    </ion-content>
  `,
  styles: `
    section {
      display: grid;
      gap: var(--space-2);
    }
    h2 {
      font: var(--text-name);
    }
    .who {
      display: flex;
      gap: var(--space-2);
      color: var(--ink-soft);
      font: var(--text-small);
    }
    div ::ng-deep p + p {
      margin-block-start: var(--space-2);
    }
  `,
})
export class PrivacyInfoModalComponent extends ModalScreen<void> {
  readonly slide = input(0);
  readonly isGuardian = input(false);
  readonly isDependant = input(false);
  readonly postcodeRequired = input(false);

  /**
   * Runs again when one of the four inputs changes. An item is also the middle part of the
   * translation keys, so a new one needs a `heading`, `reason` and `audience` text under
   * `privacyInfo`.
   */
  protected readonly items = computed(() =>
    explainedFieldsOnStep(this.slide(), this.isGuardian(), this.isDependant(), this.postcodeRequired()),
  );
}
