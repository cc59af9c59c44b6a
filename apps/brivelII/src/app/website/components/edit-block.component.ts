/*
 * Shows one content block either as the website displays it or, while `isEditing` is true, with
 * fields to change it. The component keeps no edited copy of the block. Each change goes out
 * through `changed` as a complete new block, and the parent has to pass that block back through
 * `block` for the display and the next change to build on it. Headings and rich text are edited in
 * place, while the other kinds go through dialogs that hand back new data. Deletion is likewise
 * only announced, through `removed`.
 */
import {
  Component,
  computed,
  effect,
  inject,
  input,
  model,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { RichTextComponent } from '@app/shared/components/rich-text.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { BlockImage, ContentBlock } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { BlockDialogsService, type BlockType, isTyped } from '../data/block-dialogs.service';
import { PasteCleanService } from '../data/paste-clean.service';
import { SiteBlocksComponent } from './site-blocks.component';

/** One block of a page with the means to change it. */
@Component({
  selector: 'app-edit-block',
  imports: [ionic, RichTextComponent, SiteBlocksComponent, TranslatePipe],
  template: `
    <div class="bar">
      <ng-content />
      <span class="soft">{{ 'website.blocks.' + block().type | translate }}</span>
      @if (block().type === 'MEDIA & TEXT' || block().type === 'CONTACTS') {
        <ion-button
          fill="clear"
          [attr.aria-label]="'website.blocks.layout' | translate"
          (click)="changeLayout()"
        >
          <ion-icon
            slot="icon-only"
            [name]="block().type === 'CONTACTS' ? 'grid-outline' : 'swap-horizontal-outline'"
          />
        </ion-button>
      }
      @if (block().type === 'MEDIA & TEXT') {
        <ion-button
          fill="clear"
          [attr.aria-label]="'website.blocks.pictures' | translate"
          (click)="chooseImages()"
        >
          <ion-icon slot="icon-only" name="images-outline" />
        </ion-button>
      }
      <ion-button
        fill="clear"
        [attr.aria-label]="(isEditing() ? 'Done' : 'website.blocks.edit') | translate"
        (click)="edit()"
      >
        <ion-icon slot="icon-only" [name]="isEditing() ? 'checkmark' : 'create-outline'" />
      </ion-button>
      <ion-button
        fill="clear"
        [attr.aria-label]="'website.blocks.delete' | translate"
        (click)="removeContentBlock()"
      >
        <ion-icon slot="icon-only" name="trash-outline" />
      </ion-button>
    </div>
    @if (!isEditing()) {
      <app-site-blocks [blocks]="[block()]" [openPage]="stay" />
    } @else if (heading(); as header) {
      <ion-input
        labelPlacement="stacked"
        [label]="'website.blocks.HEADER' | translate"
        [value]="header.text"
        (ionInput)="changeData($event.detail.value ?? '')"
      />
      <ion-toggle [checked]="header.isSmall" (ionChange)="setSubHeading($event.detail.checked)">{{
        'website.blocks.subHeading' | translate
      }}</ion-toggle>
    } @else {
      <app-rich-text [label]="'website.blocks.TEXT' | translate" [html]="started()" (changed)="typed()" />
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      min-inline-size: 0;
    }
    .bar {
      display: flex;
      align-items: center;
    }
    .bar .soft {
      flex: 1;
    }
  `,
})
export class EditBlockComponent {
  private readonly alerts = inject(AlertsService);
  private readonly cleaner = inject(PasteCleanService);
  private readonly dialogs = inject(BlockDialogsService);

  readonly block = input.required<ContentBlock>();
  readonly tags = input<string[]>([]);
  /**
   * A model rather than a plain signal, so that the parent can open a block for editing and also
   * learns when the person has finished.
   */
  readonly isEditing = model(false);
  readonly changed = output<ContentBlock>();
  readonly removed = output();

  /**
   * Undefined unless the rich text field is on screen, so `typed()` falls back to an empty string.
   */
  private readonly editor = viewChild(RichTextComponent);
  /** What the text field began with: it keeps its own copy while somebody types. */
  protected readonly started = signal('');
  /**
   * Undefined for every type but HEADER. The template relies on this to choose between the heading
   * field and the rich text field.
   */
  protected readonly heading = computed(() => {
    const block = this.block();
    return block.type === 'HEADER'
      ? { text: block.blockData, isSmall: block.layout === 'subHeading' }
      : undefined;
  });
  /** Links within the page that is edited lead nowhere. */
  protected readonly stay = () => undefined;

  constructor() {
    // Only `isEditing` may trigger this effect. If `block` were tracked too, each emitted change
    // that comes back from the parent would reset `started`, and with it the field, while somebody
    // is typing.
    effect(() => {
      if (this.isEditing()) this.started.set(untracked(() => textOf(this.block())));
    });
  }

  /**
   * For blocks that are typed in place this switches the mode on and off, so the same button also
   * ends editing. The other blocks never enter that mode here: their data comes from a dialog.
   */
  protected async edit(): Promise<void> {
    const block = this.block();
    if (isTyped(block.type)) {
      this.isEditing.update((is) => !is);
      return;
    }
    // A dialog that returns nothing leaves the block as it was.
    const data = await this.dialogs.fill(block.type as BlockType, block.blockData, this.tags());
    if (data) this.changeData(data);
  }

  /**
   * Replaces `blockData` as a whole and keeps the other fields, such as `layout`. Callers that
   * change a single field have to spread the existing data first.
   */
  protected changeData(blockData: unknown): void {
    this.changed.emit({ ...this.block(), blockData } as ContentBlock);
  }

  /**
   * The markup is read from the editor at each change and cleaned before it goes out, so what is
   * emitted can differ from what the field shows.
   */
  protected typed(): void {
    const text = this.cleaner.cleanInput(this.editor()?.markup() ?? '');
    const block = this.block();
    // In a block with pictures the text is one field among several, so the pictures and the
    // direction must be carried over. In a TEXT block the text itself is the data.
    this.changeData(block.type === 'MEDIA & TEXT' ? { ...block.blockData, text } : text);
  }

  protected setSubHeading(isSmall: boolean): void {
    // Ignores a toggle event that only repeats the current state, so that the parent gets no
    // change where there is none.
    if (this.heading()?.isSmall === isSmall) return;
    this.changed.emit({ ...this.block(), layout: isSmall ? 'subHeading' : undefined } as ContentBlock);
  }

  protected changeLayout(): void {
    const block = this.block();
    if (block.type === 'CONTACTS') {
      // A missing layout counts as grid: the first click on a block without one gives 'list', the
      // next gives 'grid'.
      this.changed.emit({ ...block, layout: block.layout === 'list' ? 'grid' : 'list' });
    } else if (block.type === 'MEDIA & TEXT') {
      // A missing direction counts as 'leftRight', so the first click gives 'rightLeft'. Unlike
      // the layout of contacts, the direction is stored inside `blockData`.
      const direction = block.blockData.direction === 'rightLeft' ? 'leftRight' : 'rightLeft';
      this.changeData({ ...block.blockData, direction });
    }
  }

  protected async chooseImages(): Promise<void> {
    const block = this.block();
    if (block.type !== 'MEDIA & TEXT') return;
    const known: BlockImage[] = block.blockData.images || [];
    const images = await this.dialogs.images(known, this.tags());
    // The text may have grown while the pictures were chosen.
    const latest = this.block();
    // Merges into the block as it is now, not as it was before the dialog. The type is checked
    // again because the input may hold another block by then. An empty selection is still an array
    // and therefore removes all pictures, whereas a missing result changes nothing.
    if (images && latest.type === 'MEDIA & TEXT') this.changeData({ ...latest.blockData, images });
  }

  protected async removeContentBlock(): Promise<void> {
    if (await this.alerts.confirm('website.blocks.delete', 'website.blocks.deleteSure', 'Delete')) {
      this.removed.emit();
    }
  }
}

/**
 * Gives the rich text to start from. Types without such text yield an empty string.
 */
function textOf(block: ContentBlock): string {
  if (block.type === 'TEXT') return block.blockData;
  return block.type === 'MEDIA & TEXT' ? block.blockData.text : '';
}
