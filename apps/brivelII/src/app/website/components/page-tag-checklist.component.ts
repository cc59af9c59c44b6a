/*
 * Shows tags as checkboxes under a heading for each group and reports each change to the parent.
 * The groups are derived from the input, and a changed checkbox leads to an event with the tag and
 * its new state. Nothing is stored here, so the parent has to keep the selection.
 */
import { Component, computed, input, output } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { PageTag } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { groupTags, tagNameOrKey } from '../data/tag-groups';

/** A list of tags for a page, to select some of them. */
@Component({
  selector: 'app-page-tag-checklist',
  imports: [ionic, TranslatePipe],
  template: `
    @for (group of groups(); track $index) {
      <section>
        <h2 class="head">{{ 'website.editor.tagGroups.' + group.type | translate }}</h2>
        @if (group.hasExplanation) {
          <p class="soft">{{ 'website.editor.sectionTags' | translate }}</p>
        }
        <ion-list>
          @for (tag of group.tags; track $index) {
            <ion-item>
              <ion-checkbox
                justify="space-between"
                [checked]="!!tag.tagsChecked"
                (ionChange)="selectTag.emit({ tag, tagsChecked: $event.detail.checked })"
                >{{ tagName(tag) | translate }}</ion-checkbox
              >
            </ion-item>
          }
        </ion-list>
      </section>
    }
  `,
  styles: `
    :host,
    section {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
    :host {
      gap: var(--space-5);
    }
  `,
})
export class PageTagChecklistComponent {
  /** The tags, sorted by type. */
  readonly listAllTags = input.required<readonly PageTag[]>();
  /**
   * The tag object itself isn't changed here. `tagsChecked` carries the new state of the checkbox,
   * while the tag still holds the state from the input.
   */
  readonly selectTag = output<{ tag: PageTag; tagsChecked: boolean }>();

  /**
   * The template passes the result through the translate pipe.
   */
  protected readonly tagName = tagNameOrKey;
  /**
   * Grouped again when the input receives a different array. Changing the same array in place
   * doesn't trigger this.
   */
  protected readonly groups = computed(() => groupTags(this.listAllTags()));
}
