/*
 * Lets the person check tags in a working copy of the list. Each selection in the checklist
 * replaces that copy through selectTag, and the "Done" button closes the modal with it, so the
 * caller's array and tag objects are not modified.
 */
import { Component, computed, input, linkedSignal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import type { PageTag } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { PageTagChecklistComponent } from '../components/page-tag-checklist.component';

/** Selects the tags of an article, which decide where it appears. Returns all tags with their state. */
@Component({
  selector: 'app-page-tags-picker',
  imports: [ionic, ModalHeadComponent, PageTagChecklistComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.editor.tags' | translate" />
    <ion-content>
      <app-page-tag-checklist
        [listAllTags]="tags()"
        (selectTag)="selectTag($event.tag, $event.tagsChecked)"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(tags())">{{ 'Done' | translate }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class PageTagsPickerComponent extends FormScreen<PageTag[]> {
  readonly listAllTags = input.required<PageTag[]>();

  /**
   * Starts with the input's array and is reset to it if the input changes.
   */
  protected readonly tags = linkedSignal(() => this.listAllTags());
  /**
   * Compares the arrays by identity. Any selectTag call creates a new array, so checking a tag and
   * unchecking it again still counts as a change.
   */
  protected readonly hasChanges = computed(() => this.tags() !== this.listAllTags());

  protected selectTag(changedTag: PageTag, tagsChecked: boolean): void {
    // The tag is found by identity, so changedTag must be an object from the current list. After a
    // change, the old object no longer matches because a copy has taken its place.
    this.tags.update((tags) => tags.map((tag) => (tag === changedTag ? { ...tag, tagsChecked } : tag)));
  }
}
