/*
 * Edits a list of link buttons in one modal with two views: the list, and the form of a single
 * link. The form is shown while linkItem has a value. Its changes stay in linkItem until saveLink
 * puts them into links, and the input itself is left alone until the whole list is passed to
 * close. Changes are detected by comparing references, so links and arrays must be replaced and
 * never altered in place.
 */
import { CdkDrag, type CdkDragDrop, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, computed, input, linkedSignal, signal } from '@angular/core';
import { DragGripComponent } from '@app/shared/components/drag-grip.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { BlockLink } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { EntryToolsComponent } from '../components/entry-tools.component';
import { isValidTarget, type LinkTarget, NO_TARGET } from '../data/link-target';
import { withItemMoved } from '../data/with-item-moved';

/**
 * Both openLink and leaveLink use this same object, so a new link that nobody has touched counts
 * as unchanged. A fresh object in either place would make the app ask about discarding nothing.
 */
const emptyLink: BlockLink = { anchorText: '', page: '', externalDestination: false, style: 'Solid' };

/** Edits a block with a row of link buttons. */
@Component({
  selector: 'app-link-block-editor',
  imports: [
    ionic,
    ModalHeadComponent,
    AdvanceSelectOptionComponent,
    CdkDrag,
    CdkDropList,
    DragGripComponent,
    EntryToolsComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal-head
      [title]="(linkItem() ? 'website.blocks.addLink' : 'website.blocks.linkBlock') | translate"
      [showBackButton]="!!linkItem()"
      (backClicked)="leaveLink()"
    />
    <ion-content>
      @if (linkItem(); as link) {
        <ion-input
          labelPlacement="stacked"
          [label]="'website.blocks.linkName' | translate"
          [value]="link.anchorText"
          (ionInput)="linkItem.set({ ...link, anchorText: $event.detail.value ?? '' })"
        />
        <app-advance-select-option [target]="targetOf(link)" (targetChange)="setLinkTarget(link, $event)" />
        <section>
          <h2 class="head">{{ 'website.blocks.buttonStyle' | translate }}</h2>
          <ion-radio-group
            [value]="link.style === 'Solid' ? 'Solid' : 'Bordered'"
            (ionChange)="linkItem.set({ ...link, style: $event.detail.value })"
          >
            <ion-list>
              @for (style of linkStyle; track style) {
                <ion-item>
                  <ion-radio justify="space-between" [value]="style">{{
                    'website.blocks.' + style | translate
                  }}</ion-radio>
                </ion-item>
              }
            </ion-list>
          </ion-radio-group>
        </section>
      } @else {
        @if (links().length) {
          <h2 class="head">{{ 'website.blocks.currentLinks' | translate }}</h2>
        }
        <ul class="card list" cdkDropList (cdkDropListDropped)="reorderItems($event)">
          @for (link of links(); track link) {
            <li cdkDrag cdkDragLockAxis="y">
              @if (links().length > 1) {
                <app-drag-grip [entryName]="link.anchorText" />
              }
              <span class="clip">{{ link.anchorText }}</span>
              <app-entry-tools
                [name]="link.anchorText"
                (edit)="openLink($index, link)"
                (remove)="removeLink($index)"
              />
            </li>
          } @empty {
            <li class="none">{{ 'website.headerFooter.noLinks' | translate }}</li>
          }
        </ul>
        <ion-button fill="outline" (click)="openLink(links().length)">
          <ion-icon slot="start" name="add-outline" />{{ 'website.blocks.addLink' | translate }}
        </ion-button>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (linkItem(); as link) {
          <ion-button expand="block" [disabled]="!canSaveLink(link)" (click)="saveLink(link)">{{
            'website.blocks.keepLink' | translate
          }}</ion-button>
        } @else {
          <ion-button expand="block" [disabled]="isNew() && !links().length" (click)="close(links())">{{
            (isNew() ? 'website.blocks.createLinks' : 'Done') | translate
          }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    li {
      display: flex;
      align-items: center;
      min-block-size: 52px;
      padding-inline: var(--space-2) 0;
      background: var(--card);
    }
    .none {
      padding-inline-start: var(--space-4);
    }
    li span {
      flex: 1;
    }
  `,
})
export class LinkBlockEditorComponent extends FormScreen<BlockLink[]> {
  readonly linkBlock = input.required<BlockLink[]>();

  /**
   * Depends on the input and not on the current links, so the button keeps its text while links
   * are added.
   */
  protected readonly isNew = computed(() => !this.linkBlock().length);
  /**
   * These values are stored in the link and also complete the translation keys. The form shows any
   * style other than "Solid" as "Bordered".
   */
  protected readonly linkStyle = ['Solid', 'Bordered'];
  protected readonly links = linkedSignal(() => this.linkBlock());
  /**
   * True as soon as links holds another array than the input. Removing a link and adding an equal
   * one therefore still counts as a change.
   */
  protected readonly hasChanges = computed(() => this.links() !== this.linkBlock());
  protected readonly linkItem = signal<BlockLink | undefined>(undefined);
  /**
   * The place in links of the link in the form. For a new link it equals the length of the list,
   * where no link exists yet.
   */
  private editedIndex = 0;

  /** The back button first closes the form of a single link. */
  protected override async canLeave(): Promise<boolean> {
    if (!this.linkItem()) return super.canLeave();
    // The result is false even if the form has been closed, because that only leads back to the
    // list. Going back once more then reaches the check of the base class.
    await this.leaveLink();
    return false;
  }

  protected async leaveLink(): Promise<void> {
    // With three links, a new one has index 3. Nothing is found there, so the empty link is what
    // the form was opened with.
    const linkWhenOpened = this.links()[this.editedIndex] ?? emptyLink;
    // Each edit in the form creates a new object. Typing a letter and deleting it again therefore
    // still leads to the question.
    const hasChanged = this.linkItem() !== linkWhenOpened;
    if (!hasChanged || (await this.alerts.confirmDiscard())) {
      this.linkItem.set(undefined);
    }
  }

  protected targetOf({ page, externalDestination = false }: BlockLink): LinkTarget {
    // A stored link may lack externalDestination, which then counts as false. The other fields of
    // the target come from NO_TARGET.
    return { ...NO_TARGET, page, externalDestination };
  }

  protected setLinkTarget(link: BlockLink, { page, externalDestination }: LinkTarget): void {
    // Copies just the two fields that a block link stores, and keeps the text and the style that
    // have been entered so far.
    this.linkItem.set({ ...link, page, externalDestination });
  }

  protected canSaveLink(link: BlockLink): boolean {
    // For a new link there is nothing at this index, so this is true from the start and only the
    // other checks decide.
    const hasChanged = link !== this.links()[this.editedIndex];
    // A name of only spaces isn't accepted. Trimming is just for this check, so the link keeps its
    // text as typed.
    const isComplete = !!link.anchorText.trim() && !!link.page;
    return hasChanged && isComplete && isValidTarget(this.targetOf(link));
  }

  protected openLink(index: number, link = emptyLink): void {
    // The index must belong to the link that is passed, because saveLink replaces whatever is at
    // that place. Without a link, the form starts empty.
    this.editedIndex = index;
    this.linkItem.set(link);
  }

  protected saveLink(link: BlockLink): void {
    // Replaces or appends, depending on the index. With the links a, b and c, saving x at index 1
    // gives a, x, c. At index 3, the second part is empty and the result is a, b, c, x.
    const linksBefore = this.links().slice(0, this.editedIndex);
    const linksAfter = this.links().slice(this.editedIndex + 1);
    this.links.set([...linksBefore, link, ...linksAfter]);
    this.linkItem.set(undefined);
  }

  protected removeLink(removedIndex: number): void {
    // Removes by index, so another link with the same name and page stays.
    this.links.update((links) => links.filter((_link, index) => index !== removedIndex));
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    // The result has to be a new array, otherwise neither the list nor hasChanges would notice the
    // move.
    this.links.update((links) => withItemMoved(links, previousIndex, currentIndex));
  }
}
