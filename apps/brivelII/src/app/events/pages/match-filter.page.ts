/*
 * Works on its own copy of the list it is given: the checkboxes flip entries in that copy, and the
 * button in the footer closes the modal with the whole copy, hidden entries included. The given
 * list stays as it was, so a change takes effect just when the opener uses the returned one.
 */
import { Component, input, linkedSignal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import type { MatchFilterEntry } from '@app/shared/data/selection-changes';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets the person choose which events and teams of a day are shown side by side. */
@Component({
  selector: 'app-match-filter',
  imports: [ionic, ContactLabelIconComponent, TranslatePipe],
  template: `
    <ion-content>
      <h2 class="head">{{ 'selectionManager.filter.title' | translate }}</h2>
      <ion-list>
        @for (entry of entries(); track entry.customEventFixtureId) {
          <ion-item>
            @if (entry.contactLabel; as label) {
              <app-contact-label-icon slot="start" [contactLabel]="label" />
            }
            <ion-checkbox [checked]="entry.visible" (ionChange)="toggleVisibility(entry)">
              <ion-label class="clip">
                <h3 class="clip">{{ entry.title }}</h3>
                <p>
                  {{
                    entry.fakeFixture ? ('selectionManager.noEvent' | translate) : entry.contactLabel?.name
                  }}
                </p>
              </ion-label>
            </ion-checkbox>
          </ion-item>
        }
      </ion-list>
      <p class="soft">{{ 'selectionManager.filter.note' | translate }}</p>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(entries())">{{
          'selectionManager.filter.apply' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class MatchFilterComponent extends ModalScreen<MatchFilterEntry[]> {
  readonly matches = input.required<MatchFilterEntry[]>();

  /**
   * Starts as the given list and takes local edits on top of it. If the input receives another
   * list, that one replaces the edits.
   */
  protected readonly entries = linkedSignal(() => this.matches());

  /**
   * Finds the entry by identity, not by id, so it must be an object from the current list. The
   * flipped entry is a new object in a new array, while the others keep their identity.
   */
  protected toggleVisibility(toggledEntry: MatchFilterEntry): void {
    this.entries.update((entries) =>
      entries.map((entry) => (entry === toggledEntry ? { ...entry, visible: !entry.visible } : entry)),
    );
  }
}
