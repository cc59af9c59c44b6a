/*
 * Gives every section of a club a use and closes with two lists, the sections to show and the ones
 * to exclude. The incoming lists are merged into one map from section id to use, the select boxes
 * edit that map, and applySelection splits it into lists again. On the way in and out, an empty
 * chosen list means that nothing is hidden. The second button bypasses the map and returns two
 * empty lists.
 */
import { Component, computed, input, linkedSignal } from '@angular/core';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { SectionChoice } from '../invoices.screens';

/**
 * The values are also the last part of the translation keys in the template, so renaming one means
 * renaming its key.
 */
type SectionUse = 'shown' | 'hidden' | 'excluded';

/** Lets the user choose which sections a table shows, and whose players it leaves out. */
@Component({
  selector: 'app-club-sections',
  imports: [ionic, ModalHeadComponent, ContactLabelIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'clubSections.title' | translate" />
    <ion-content>
      @if (canExclude()) {
        <p class="soft">{{ 'clubSections.explain' | translate }}</p>
      }
      <ion-list>
        @for (section of sections(); track section.contactLabelId) {
          <ion-item>
            <app-contact-label-icon slot="start" [contactLabel]="section" />
            <ion-label class="clip">{{ section.name }}</ion-label>
            <ion-select
              slot="end"
              interface="popover"
              [attr.aria-label]="section.name"
              [value]="useOfSection(section)"
              (ionChange)="setSectionUse(section, $event.detail.value)"
            >
              @for (use of availableUses(); track use) {
                <ion-select-option [value]="use">{{ 'clubSections.' + use | translate }}</ion-select-option>
              }
            </ion-select>
          </ion-item>
        }
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="hidesEverything()" (click)="applySelection()">{{
          'clubSections.show' | translate
        }}</ion-button>
        <ion-button expand="block" fill="clear" (click)="close({ chosen: [], excluded: [] })">{{
          'clubSections.all' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class ClubSectionsPage extends ModalScreen<SectionChoice> {
  readonly sections = input.required<ContactLabel[]>();
  readonly chosen = input.required<ContactLabel[]>();
  readonly excluded = input.required<ContactLabel[]>();
  readonly canExclude = input(true);

  protected readonly availableUses = computed((): SectionUse[] =>
    this.canExclude() ? ['shown', 'hidden', 'excluded'] : ['shown', 'hidden'],
  );
  /**
   * Holds the user's edits, which are lost if one of the inputs changes, because the map is then
   * rebuilt from them.
   */
  private readonly usesById = linkedSignal(() => {
    const shownIds = this.chosen().map(({ contactLabelId }) => contactLabelId);
    const excludedIds = this.excluded().map(({ contactLabelId }) => contactLabelId);
    const initialUse = (id: number): SectionUse => {
      // Checked first, so a section that is in both lists counts as excluded.
      if (excludedIds.includes(id)) return 'excluded';
      const showsWholeClub = !shownIds.length;
      // For sections 5, 7, 9 with 7 excluded, an empty chosen list makes 5 and 9 shown. If 5 is
      // chosen, 9 becomes hidden.
      return showsWholeClub || shownIds.includes(id) ? 'shown' : 'hidden';
    };
    // Only listed sections get an entry, so a chosen or excluded section that isn't listed doesn't
    // come back in the result.
    const ids = this.sections().map(({ contactLabelId }) => contactLabelId);
    return new Map(ids.map((id): [number, SectionUse] => [id, initialUse(id)]));
  });

  /**
   * Whether the user has hidden all sections. They can't save this, because an empty list stands for the whole club.
   */
  protected readonly hidesEverything = computed(() => {
    const uses = [...this.usesById().values()];
    // One hidden and one excluded section give true. If all are excluded, none is hidden and the
    // user can go on.
    return !uses.includes('shown') && uses.includes('hidden');
  });

  protected useOfSection({ contactLabelId }: ContactLabel): SectionUse {
    return this.usesById().get(contactLabelId) ?? 'hidden';
  }

  protected setSectionUse({ contactLabelId }: ContactLabel, use: SectionUse): void {
    // Copies the map because a signal compares by reference: changing the same map in place
    // wouldn't update the view.
    this.usesById.update((usesById) => new Map(usesById).set(contactLabelId, use));
  }

  protected async applySelection(): Promise<void> {
    // Filtering the sections keeps their order and returns whole labels instead of ids.
    const shownSections = this.sections().filter((section) => this.useOfSection(section) === 'shown');
    const excludedSections = this.sections().filter((section) => this.useOfSection(section) === 'excluded');
    // With 6 sections, 4 shown and 2 excluded add up to 6, so chosen becomes empty. With 3 shown,
    // 2 excluded and 1 hidden the sum is 5, and the 3 shown sections are returned.
    const hidesNone = shownSections.length + excludedSections.length === this.sections().length;
    // An empty list stands for the whole club.
    await this.close({ chosen: hidesNone ? [] : shownSections, excluded: excludedSections });
  }
}
