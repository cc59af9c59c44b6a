import { CdkDragHandle } from '@angular/cdk/drag-drop';
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, effect, ElementRef, inject, input, output, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { toAnchorText } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { focusAfterRedraw, STEP_BY_KEY } from '@app/shared/move-by-key';
import { ToAnchorTextPipe } from '@app/shared/pipes/to-anchor-text.pipe';
import type { BlockImage, ContentBlock } from '@common/wire/website';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { BlockDialogsService } from '../data/block-dialogs.service';
import { PageDraft } from '../data/page-draft';
import { BlockPicturesComponent } from './block-pictures.component';
import { BlockTableComponent } from './block-table.component';
import { RichWrittenDirective } from './rich-written.directive';
import { SiteBlocksComponent } from './site-blocks.component';
import { TableToolsComponent } from './table-tools.component';
import { TextToolsComponent } from './text-tools.component';
import { WrittenDirective } from './written.directive';

/** A block in the page editor. It looks as on the website and is edited in place, with its tools below. */
@Component({
  selector: 'app-page-block',
  imports: [
    ionic,
    BlockPicturesComponent,
    BlockTableComponent,
    CdkDragHandle,
    NgTemplateOutlet,
    RichWrittenDirective,
    SiteBlocksComponent,
    TableToolsComponent,
    TextToolsComponent,
    ToAnchorTextPipe,
    TranslatePipe,
    WrittenDirective,
  ],
  templateUrl: './page-block.component.html',
  host: {
    class: 'block',
    '[attr.aria-current]': 'isEditing() || null',
    '(focusin)': 'startEditing()',
    '(click)': 'startEditing()',
  },
})
export class PageBlockComponent {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly dialogs = inject(BlockDialogsService);
  /**
   * `LanguageService` would treat a key with spaces as a finished text. Here, the type "MEDIA & TEXT" is part of some
   * keys.
   */
  private readonly translations = inject(TranslateService);
  protected readonly draft = inject(PageDraft);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly block = input.required<ContentBlock>();
  /** True if the block can't be edited. */
  readonly isReadOnly = input(false);
  /** Emits when the person wants to add a photo below this text. */
  readonly addPhoto = output();

  private readonly textElement = viewChild<ElementRef<HTMLElement>>('words');
  protected readonly isEditing = computed(
    () => !this.isReadOnly() && this.draft.editedBlockId() === this.block().id,
  );
  protected readonly isEmpty = computed(() => {
    const { blockData } = this.block();
    return Array.isArray(blockData) && !blockData.length;
  });
  protected readonly name = computed(() => this.translate(`blocks.${this.block().type}`));
  protected readonly hint = computed(() =>
    this.isReadOnly()
      ? null
      : this.translate(this.block().type === 'HEADER' ? 'editor.headingHint' : 'editor.textHint'),
  );
  /** Used for links in the text that is being edited, so that a click doesn't open them. */
  protected readonly ignoreLink = () => undefined;
  protected readonly isList = Array.isArray;

  constructor() {
    // When a new block is added, scroll to it and put the cursor into it.
    effect(() => {
      const element = this.textElement()?.nativeElement;
      if (!this.isEditing() || this.element.contains(document.activeElement)) return;
      if (element && !element.textContent) {
        element.focus({ preventScroll: true });
      }
      this.element.scrollIntoView({ block: 'nearest' });
    });
  }

  protected startEditing(): void {
    if (!this.isReadOnly()) {
      this.draft.editedBlockId.set(this.block().id);
    }
  }

  protected moveByKey(event: KeyboardEvent): void {
    const step = STEP_BY_KEY[event.key];
    if (!step) return;

    event.preventDefault();
    const at = this.draft.blocks().findIndex(({ id }) => id === this.block().id);
    this.draft.moveBlock(at, at + step);
    const handle = event.currentTarget as HTMLElement;
    focusAfterRedraw(() => handle);
  }

  protected changeData(data: unknown): void {
    const block = this.block();
    const blockData = block.type === 'MEDIA & TEXT' ? { ...block.blockData, ...(data as object) } : data;
    this.draft.changeBlock({ ...block, blockData } as ContentBlock);
  }

  protected setSubHeading(isSmall: boolean): void {
    this.draft.changeBlock({ ...this.block(), layout: isSmall ? 'subHeading' : undefined } as ContentBlock);
  }

  protected setHeight({ target }: Event): void {
    const imgHeight = Number((target as HTMLInputElement).value);
    this.draft.changeBlock({ ...this.block(), imgHeight } as ContentBlock);
  }

  protected changeLayout(): void {
    const block = this.block();
    if (block.type === 'CONTACTS') {
      this.draft.changeBlock({ ...block, layout: block.layout === 'list' ? 'grid' : 'list' });
    } else if (block.type === 'MEDIA & TEXT') {
      this.changeData({ direction: block.blockData.direction === 'rightLeft' ? 'leftRight' : 'rightLeft' });
    }
  }

  protected async editContent(): Promise<void> {
    const { type, blockData } = this.block();
    const data = await this.dialogs.editBlockData(type, blockData, this.draft.imageTags());
    if (data) {
      this.changeData(data);
    }
  }

  protected async chooseImages(): Promise<void> {
    const block = this.block();
    if (block.type !== 'MEDIA & TEXT') return;
    const known: BlockImage[] = block.blockData.images || [];
    const images = await this.dialogs.selectImages(known, this.draft.imageTags());
    if (images) {
      this.changeData({ images });
    }
  }

  /** Opens a dialog for all captions of the block. On a phone, the pictures are too small to edit them there. */
  protected async editCaption(): Promise<void> {
    const block = this.block();
    if (block.type !== 'MEDIA & TEXT') return;

    const images: BlockImage[] = block.blockData.images || [];
    const alert = await this.alerts.create({
      header: 'website.editor.captions',
      inputs: images.map(({ caption }, at) => {
        const placeholder = this.translate('editor.caption', { place: at + 1 });
        const attributes = { 'aria-label': placeholder };
        return { name: String(at), type: 'text', value: caption ?? '', placeholder, attributes };
      }),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'website.editor.keepCaptions', role: 'confirm' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values: Record<string, string> }>();
    if (role !== 'confirm') return;

    const captions = data?.values ?? {};
    this.changeData({
      images: images.map((image, at) => ({ ...image, caption: captions[at]?.trim() ?? '' })),
    });
  }

  protected async copyToClipboard(text: string): Promise<void> {
    const name = toAnchorText(text);
    await this.clipboard.write({ string: name }, name);
  }

  protected async removeContentBlock(): Promise<void> {
    const type = this.block().type.toLowerCase();
    const isSure = await this.alerts.confirm(
      this.translate(`diy.delete.${type}`),
      this.translate(`diy.deleteDes.${type}`),
      'Delete',
    );
    if (isSure) {
      this.draft.removeBlock(this.block());
    }
  }

  private translate(key: string, values?: object): string {
    return String(this.translations.instant(`website.${key}`, values));
  }
}
