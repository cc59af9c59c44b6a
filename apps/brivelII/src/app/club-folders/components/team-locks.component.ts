/*
 * Keeps the chosen ids in the `selectedIds` model and derives the checkboxes from it, so each
 * change writes a new array that also reaches the parent component. An empty array means that the
 * folder has no lock of its own, which the first checkbox shows. The labels arrive as a flat list,
 * and `parentsOf` follows their parent ids to find the depth of a row and the labels that change
 * together. The locks above the folder are loaded separately and only affect the text of the first
 * checkbox.
 */
import { Component, computed, inject, input, model, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { RightsService } from '@app/session/data/rights.service';
import { ionic } from '@app/shared/ionic';
import { labelsById } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { map } from 'rxjs';
import { FolderService } from '../data/folder.service';

/** Lets people choose the teams and groups that may open a folder. Choosing a section also chooses everything in it. */
@Component({
  selector: 'app-team-locks',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-item>
        <ion-checkbox
          justify="space-between"
          [checked]="!selectedIds().length"
          [disabled]="!selectedIds().length"
          (ionChange)="selectedIds.set([])"
          >{{
            (lockedParentName() ? 'clubFolders.allWhoOpen' : 'clubFolders.allMembers')
              | translate: { name: lockedParentName() }
          }}</ion-checkbox
        >
      </ion-item>
      @for (label of labels(); track label.contactLabelId) {
        <ion-item [style.--depth]="depth(label)">
          <ion-checkbox
            justify="space-between"
            [checked]="selectedIdSet().has(label.contactLabelId)"
            (ionChange)="toggleTeam(label, $event.detail.checked)"
            >{{ label.name }}</ion-checkbox
          >
        </ion-item>
      }
    </ion-list>
    @if (canCreateGroups()) {
      <p class="soft">{{ 'clubFolders.groupHint' | translate }}</p>
    }
  `,
  styles: `
    p {
      margin-block-start: var(--space-3);
    }
    ion-checkbox {
      opacity: 1;
    }
    ion-item {
      --min-height: 52px;
      --padding-start: calc(var(--space-4) + var(--depth, 0) * var(--space-5));
    }
  `,
})
export class TeamLocksComponent {
  private readonly folders = inject(FolderService);
  private readonly labelService = inject(ContactLabelService);
  private readonly rights = inject(RightsService).rights;

  readonly selectedIds = model.required<number[]>();
  /** The id of the folder that contains this one. */
  readonly parentId = input.required<number>();

  /**
   * Loads again whenever `parentId` changes.
   */
  private readonly parentLocks = resource({
    params: this.parentId,
    loader: ({ params }) => this.folders.findLocksOnPath(params),
  });
  /** The name of the nearest parent folder that is locked. Empty if there is none. */
  protected readonly lockedParentName = computed(() => {
    // `hasValue()` comes first because reading `value()` throws if loading has failed. While
    // loading, after a failure or without locks, `nearest` is undefined. The first lock counts as
    // the nearest, so this relies on the order in which `findLocksOnPath` returns them.
    const [nearest] = (this.parentLocks.hasValue() && this.parentLocks.value()) || [];
    return nearest?.folderName ?? '';
  });

  protected readonly canCreateGroups = computed(() => this.rights().canSetUpClub);
  protected readonly selectedIdSet = computed(() => new Set(this.selectedIds()));
  /** All teams and groups. Each section is followed by its teams. */
  protected readonly labels = toSignal(
    this.labelService.currentContactLabels.pipe(
      map((labels) => (labels ? this.labelService.flattenLabelTree(false, false, labels) : [])),
    ),
    { initialValue: [] },
  );
  private readonly byId = computed(() => labelsById(this.labels()));

  /**
   * Counts the parents that are in the list: 0 for a top label, 1 for a team directly in a
   * section. The styles multiply the indentation by this.
   */
  protected depth(label: ContactLabel): number {
    return this.parentsOf(label).length;
  }

  protected toggleTeam(label: ContactLabel, isSelected: boolean): void {
    const wasSelected = this.selectedIdSet().has(label.contactLabelId);
    // An event that repeats the current state must stop here. Otherwise, a `false` for a section
    // that isn't selected would still remove its teams that were chosen one by one.
    if (isSelected === wasSelected) return;

    // Objects are compared by reference, so `label` has to come from the current `labels()`.
    const labelAndItsTeams = this.labels().filter(
      (other) => other === label || this.parentsOf(other).includes(label),
    );
    // If a team is deselected, also deselect its section, because that stands for all of its teams.
    const changedLabels = isSelected ? labelAndItsTeams : [...labelAndItsTeams, ...this.parentsOf(label)];
    const changedIds = changedLabels.map(({ contactLabelId }) => contactLabelId);
    // Removing the changed ids before adding them prevents duplicates: if 2 is in section 4,
    // selecting 4 turns [2] into [4, 2]. If the section also contains 3, deselecting 2 turns [4,
    // 2, 3] into [3]. Ids without a label in the list are kept.
    const otherIds = this.selectedIds().filter((id) => !changedIds.includes(id));
    this.selectedIds.set(isSelected ? [...otherIds, ...changedIds] : otherIds);
  }

  /**
   * Returns the nearest parent first and stops at a parent id that isn't in the list. The parent
   * ids must not form a loop, or this would never end.
   */
  private parentsOf(label: ContactLabel): ContactLabel[] {
    const parent = this.byId().get(label.parentContactLabelId);
    return parent ? [parent, ...this.parentsOf(parent)] : [];
  }
}
