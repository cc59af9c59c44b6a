import { Component, computed, inject, input, model, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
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
          [checked]="!chosen().length"
          [disabled]="!chosen().length"
          (ionChange)="chosen.set([])"
          >{{
            (lockAround() ? 'clubFolders.allWhoOpen' : 'clubFolders.allMembers')
              | translate: { name: lockAround() }
          }}</ion-checkbox
        >
      </ion-item>
      @for (label of labels(); track label.contactLabelId) {
        <ion-item [style.--depth]="depth(label)">
          <ion-checkbox
            justify="space-between"
            [checked]="ids().has(label.contactLabelId)"
            (ionChange)="toggle(label, $event.detail.checked)"
            >{{ label.name }}</ion-checkbox
          >
        </ion-item>
      }
    </ion-list>
  `,
  styles: `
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
  private readonly service = inject(ContactLabelService);

  readonly chosen = model.required<number[]>();
  /** The id of the folder that contains this one. */
  readonly parentId = input.required<number>();

  private readonly locks = resource({
    params: this.parentId,
    loader: ({ params }) => this.folders.locksAround(params),
  });
  /** The name of the nearest folder around this one that is locked. Empty if there is none. */
  protected readonly lockAround = computed(() => {
    const [nearest] = (this.locks.hasValue() && this.locks.value()) || [];
    return nearest?.folderName ?? '';
  });

  protected readonly ids = computed(() => new Set(this.chosen()));
  /** All teams and groups. Each section is followed by its teams. */
  protected readonly labels = toSignal(
    this.service.currentContactLabels.pipe(
      map((labels) => (labels ? this.service.flattenLabelTree(false, false, labels) : [])),
    ),
    { initialValue: [] },
  );
  private readonly byId = computed(() => labelsById(this.labels()));

  protected depth(label: ContactLabel): number {
    return this.above(label).length;
  }

  protected toggle(label: ContactLabel, chosen: boolean): void {
    if (chosen === this.ids().has(label.contactLabelId)) return;
    const within = this.labels().filter((other) => other === label || this.above(other).includes(label));
    // If a team is deselected, also deselect its section, because that stands for all of its teams.
    const changed = [...within, ...(chosen ? [] : this.above(label))].map(
      ({ contactLabelId }) => contactLabelId,
    );
    const others = this.chosen().filter((id) => !changed.includes(id));
    this.chosen.set(chosen ? [...others, ...changed] : others);
  }

  private above(label: ContactLabel): ContactLabel[] {
    const parent = this.byId().get(label.parentContactLabelId);
    return parent ? [parent, ...this.above(parent)] : [];
  }
}
