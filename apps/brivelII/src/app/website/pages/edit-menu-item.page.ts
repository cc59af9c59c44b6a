/*
 * Works on a copy of one menu entry and returns it to the caller on saving, or the word "delete"
 * after a confirmed deletion. Nothing is stored here, so the caller has to apply the result. Both
 * the name field and the target selector feed changeItem, which replaces the copy and marks the
 * form as changed. The target shown and the state of the save button are derived from that copy.
 */
import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { MenuItem } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { isValidTarget, type LinkTarget } from '../data/link-target';
import { createMenuItem } from '../data/menu-tree';

/** Edits the name and target of a menu entry, or of a link in the header or footer. */
@Component({
  selector: 'app-edit-menu-item',
  imports: [ionic, ModalHeadComponent, AdvanceSelectOptionComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="heading() || (menuItem() ? 'website.builder.editItem' : 'website.builder.newItem') | translate"
    />
    <ion-content>
      @if (parentPath(); as path) {
        <p class="soft">{{ path }}</p>
      }
      <ion-input
        autofocus
        labelPlacement="stacked"
        maxlength="60"
        [label]="(heading() ? 'website.blocks.linkName' : 'website.builder.name') | translate"
        [helperText]="'website.builder.nameMore' | translate"
        [value]="item().anchorText"
        (ionInput)="changeItem({ anchorText: $event.detail.value ?? '' })"
      />
      <app-advance-select-option
        [canBeSubMenu]="canBeSubMenu()"
        [target]="linkTarget()"
        (targetChange)="setLinkTarget($event)"
      />
      @if (menuItem()?.canDelete) {
        <ion-button fill="outline" color="danger" (click)="deleteItem()">{{
          'Delete' | translate
        }}</ion-button>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!canSubmit()" (click)="close(item())">{{
          'website.saveChanges' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class EditMenuItemComponent extends FormScreen<MenuItem | 'delete'> {
  /**
   * Undefined for a new entry. The template then shows the title for a new item, and no button to
   * delete it.
   */
  readonly menuItem = input<MenuItem>();
  /** The length of the list that a new entry is added to. */
  readonly currentLength = input.required<number>();
  readonly parentPath = input('');
  readonly canBeSubMenu = input(false);
  /** The title of the form. If it is missing, the form has its default title. */
  readonly heading = input<string>();

  protected readonly hasChanges = signal(false);
  /**
   * Starts with the given entry, or with a fresh one created from the list's length. A new value
   * of either input that is in use replaces the copy, including edits made so far.
   */
  protected readonly item = linkedSignal<MenuItem>(
    () => this.menuItem() ?? createMenuItem(this.currentLength()),
  );
  /**
   * Translates the entry into the form that the target selector uses. An empty list of sub-entries
   * already makes it a submenu; only a missing list doesn't.
   */
  protected readonly linkTarget = computed((): LinkTarget => {
    const { page, pageData, externalDestination, subMenuItems } = this.item();
    return { page, pageData, externalDestination, isSubmenu: !!subMenuItems };
  });
  protected readonly canSubmit = computed(() => {
    const { anchorText, page, subMenuItems } = this.item();
    const hasName = !!anchorText.trim();
    // A submenu needs no page of its own, because opening its sub-entries is enough.
    const hasTarget = !!page || !!subMenuItems;
    return this.hasChanges() && hasName && hasTarget && isValidTarget(this.linkTarget());
  });

  protected changeItem(changes: Partial<MenuItem>): void {
    // Creates a new object instead of changing the old one, so the caller's entry stays as it was
    // and can still serve as the base for merging. The timestamp is renewed with each edit.
    this.item.update((item) => ({ ...item, ...changes, lastEditedTimestamp: Date.now() }));
    this.hasChanges.set(true);
  }

  protected setLinkTarget({ page, pageData, externalDestination, isSubmenu }: LinkTarget): void {
    const { subMenuItems = [] } = this.item();
    // An entry that has sub-entries stays a submenu, even if the new target says otherwise, so
    // that they aren't lost. With an empty list, the target decides: true keeps the list, false
    // sets it to undefined.
    const isSubMenu = isSubmenu || subMenuItems.length > 0;
    this.changeItem({
      page,
      pageData,
      externalDestination,
      subMenuItems: isSubMenu ? subMenuItems : undefined,
    });
  }

  protected async deleteItem(): Promise<void> {
    // Sub-entries disappear together with their parent, so the question uses a different text when
    // there are some.
    const hasSubEntries = !!this.item().subMenuItems?.length;
    const warning = hasSubEntries ? 'website.builder.deleteAll' : 'website.builder.deleteSure';
    const isSure = await this.alerts.confirm('website.sure', warning, 'Delete');
    if (isSure) {
      await this.close('delete');
    }
  }
}
