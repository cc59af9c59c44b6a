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
import type { AlertInput } from '@ionic/angular';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { BlockDialogsService } from '../data/block-dialogs.service';
import { PageContent } from '../data/page-content';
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
   * Some keys contain the block type "MEDIA & TEXT". `LanguageService` wouldn't translate them, because it takes a text
   * with spaces for a finished text.
   */
  private readonly translations = inject(TranslateService);
  protected readonly content = inject(PageContent);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly block = input.required<ContentBlock>();
  readonly isReadOnly = input(false);
  /** Emits when the person wants to add a photo below this text. */
  readonly addPhoto = output();

  private readonly textElement = viewChild<ElementRef<HTMLElement>>('words');
  protected readonly isEditing = computed(
    () => !this.isReadOnly() && this.content.editedBlockId() === this.block().id,
  );
  protected readonly isEmpty = computed(() => {
    const { blockData } = this.block();
    return Array.isArray(blockData) && !blockData.length;
  });
  protected readonly name = computed(() => this.translate(`blocks.${this.block().type}`));
  protected readonly hint = computed(() => {
    if (this.isReadOnly()) return null;
    const isHeading = this.block().type === 'HEADER';
    return this.translate(isHeading ? 'editor.headingHint' : 'editor.textHint');
  });
  /** Used for links in the text that is being edited, so that a click doesn't open them. */
  protected readonly ignoreLink = () => undefined;
  protected readonly isList = Array.isArray;

  constructor() {
    // When a new block is added, scroll to it and put the cursor into it.
    effect(() => {
      const textElement = this.textElement()?.nativeElement;
      const hasCursor = this.element.contains(document.activeElement);
      if (!this.isEditing() || hasCursor) return;

      if (textElement && !textElement.textContent) {
        textElement.focus({ preventScroll: true });
      }
      this.element.scrollIntoView({ block: 'nearest' });
    });
  }

  protected startEditing(): void {
    if (!this.isReadOnly()) {
      this.content.editedBlockId.set(this.block().id);
    }
  }

  protected moveByKey(event: KeyboardEvent): void {
    const step = STEP_BY_KEY[event.key];
    if (!step) return;

    event.preventDefault();
    const index = this.content.blocks().findIndex(({ id }) => id === this.block().id);
    this.content.moveBlock(index, index + step);
    const handle = event.currentTarget as HTMLElement;
    focusAfterRedraw(() => handle);
  }

  protected changeData(data: unknown): void {
    const block = this.block();
    const hasTextAndPictures = block.type === 'MEDIA & TEXT';
    // The data of such a block has several fields. `data` only contains those that have changed.
    const blockData = hasTextAndPictures ? { ...block.blockData, ...(data as object) } : data;
    this.content.changeBlock({ ...block, blockData } as ContentBlock);
  }

  protected setSubHeading(isSmall: boolean): void {
    this.content.changeBlock({ ...this.block(), layout: isSmall ? 'subHeading' : undefined } as ContentBlock);
  }

  protected setHeight({ target }: Event): void {
    const imgHeight = Number((target as HTMLInputElement).value);
    this.content.changeBlock({ ...this.block(), imgHeight } as ContentBlock);
  }

  protected changeLayout(): void {
    const block = this.block();
    if (block.type === 'CONTACTS') {
      const layout = block.layout === 'list' ? 'grid' : 'list';
      this.content.changeBlock({ ...block, layout });
    } else if (block.type === 'MEDIA & TEXT') {
      const direction = block.blockData.direction === 'rightLeft' ? 'leftRight' : 'rightLeft';
      this.changeData({ direction });
    }
  }

  protected async editContent(): Promise<void> {
    const { type, blockData } = this.block();
    const data = await this.dialogs.editBlockData(type, blockData, this.content.imageTags());
    if (data) {
      this.changeData(data);
    }
  }

  protected async chooseImages(): Promise<void> {
    const block = this.block();
    if (block.type !== 'MEDIA & TEXT') return;

    const currentImages: BlockImage[] = block.blockData.images || [];
    const images = await this.dialogs.selectImages(currentImages, this.content.imageTags());
    if (images) {
      this.changeData({ images });
    }
  }

  /**
   * Opens a dialog for all captions of the block, because on a phone the pictures are too small to edit the captions
   * there.
   */
  protected async editCaption(): Promise<void> {
    const block = this.block();
    if (block.type !== 'MEDIA & TEXT') return;

    const images: BlockImage[] = block.blockData.images || [];
    const captions = await this.askForCaptions(images);
    if (!captions) return;

    const updatedImages = images.map((image, index) => ({
      ...image,
      caption: captions[index]?.trim() ?? '',
    }));
    this.changeData({ images: updatedImages });
  }

  /** Returns the new captions by the number of the picture, or undefined if the person has cancelled the dialog. */
  private async askForCaptions(images: BlockImage[]): Promise<Record<string, string> | undefined> {
    const inputs: AlertInput[] = images.map(({ caption }, index) => {
      const placeholder = this.translate('editor.caption', { place: index + 1 });
      const attributes = { 'aria-label': placeholder };
      return { name: String(index), type: 'text', value: caption ?? '', placeholder, attributes };
    });
    const alert = await this.alerts.create({
      header: 'website.editor.captions',
      inputs,
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'website.editor.keepCaptions', role: 'confirm' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values: Record<string, string> }>();
    return role === 'confirm' ? (data?.values ?? {}) : undefined;
  }

  /** Copies the anchor of a heading, so that the person can paste it into a link. */
  protected async copyToClipboard(heading: string): Promise<void> {
    const anchor = toAnchorText(heading);
    await this.clipboard.write({ string: anchor }, anchor);
  }

  protected async removeContentBlock(): Promise<void> {
    const type = this.block().type.toLowerCase();
    const question = this.translate(`diy.delete.${type}`);
    const explanation = this.translate(`diy.deleteDes.${type}`);
    const isConfirmed = await this.alerts.confirm(question, explanation, 'Delete');
    if (isConfirmed) {
      this.content.removeBlock(this.block());
    }
  }

  private translate(key: string, values?: object): string {
    return String(this.translations.instant(`website.${key}`, values));
  }
}
