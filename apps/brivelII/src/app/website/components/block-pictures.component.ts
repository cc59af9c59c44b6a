/*
 * Draws the pictures of a block and turns each edit into a new list. Captions, removals and moves
 * all take the current images input, build a changed copy and emit it through changed. Nothing is
 * stored here, so an edit becomes visible when the parent passes the new list back in. Videos are
 * pictures with a special first tag, and their play button opens a preview.
 */
import { CdkDrag, type CdkDragDrop, CdkDragHandle, CdkDropList } from '@angular/cdk/drag-drop';
import { Component, inject, input, output } from '@angular/core';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { moveByKey } from '@app/shared/move-by-key';
import type { BlockImage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { parseVideoFileName } from '../data/site-video';
import { withItemMoved } from '../data/with-item-moved';
import { WrittenDirective } from './written.directive';

/** The pictures of a block on a page. Captions are edited directly on the pictures. */
@Component({
  selector: 'app-block-pictures',
  imports: [ionic, CdkDrag, CdkDragHandle, CdkDropList, TranslatePipe, WrittenDirective],
  template: `
    <div
      class="shots"
      [class]="'of' + (images().length > 4 ? 3 : images().length)"
      cdkDropList
      cdkDropListOrientation="mixed"
      (cdkDropListDropped)="movePicture($event)"
    >
      @for (image of images(); track image.uuid ?? $index) {
        <div
          class="shot"
          #shot="cdkDrag"
          cdkDrag
          cdkDragPreviewContainer="parent"
          [cdkDragDisabled]="!isEditing()"
          [class.portrait]="image.aspectRatio === '5 x 7' && !height()"
          [style.block-size.px]="height() ?? null"
          [style.aspect-ratio]="height() ? 'auto' : null"
          [style.min-block-size]="height() ? 0 : null"
        >
          <img [src]="pictureUrl(image)" alt="" loading="lazy" />
          @if (isVideo(image)) {
            <button
              type="button"
              class="tap play"
              [attr.aria-label]="'website.play' | translate"
              (click)="playVideo(image)"
            >
              <ion-icon name="play" />
            </button>
          }
          @if (isEditing()) {
            @if (images().length > 1) {
              <button
                type="button"
                class="tap on"
                cdkDragHandle
                [attr.aria-label]="'website.editor.movePicture' | translate"
                (keydown)="moveByKey($event, shot)"
              >
                <ion-icon name="reorder-two-outline" />
              </button>
            }
            <button
              type="button"
              class="tap off"
              [attr.aria-label]="'website.editor.removePicture' | translate"
              (click)="removePicture($index)"
            >
              <ion-icon name="close" />
            </button>
          }
          @if (isEditing() || image.caption) {
            <span
              class="caption"
              [appWritten]="image.caption ?? ''"
              [isReadOnly]="isReadOnly()"
              [attr.aria-label]="'website.editor.caption' | translate: { place: $index + 1 }"
              [attr.data-hint]="'website.editor.captionHint' | translate"
              (written)="setCaption($index, $event)"
            ></span>
          }
        </div>
      }
    </div>
  `,
})
export class BlockPicturesComponent {
  private readonly moreInfo = inject(MoreInfoService);

  /**
   * The number of pictures picks the layout class: four pictures give "of4", while five or more
   * give "of3". The list belongs to the parent and must not be changed in place.
   */
  readonly images = input.required<readonly BlockImage[]>();
  /** The height in pixels. Without it, the pictures keep their proportions. */
  readonly height = input<number>();
  /**
   * Passed to the caption fields, whereas isEditing enables dragging and shows the buttons and
   * empty captions. The two are independent inputs.
   */
  readonly isReadOnly = input(false);
  readonly isEditing = input(false);
  /**
   * Carries the complete new list, not just the picture that changed.
   */
  readonly changed = output<BlockImage[]>();

  /**
   * Templates can only reach members of the class, so the imported function is offered as a field.
   * The handle calls it with the key event and its cdkDrag, which gives keyboard users a way to
   * move pictures.
   */
  protected readonly moveByKey = moveByKey;
  protected readonly pictureUrl = ({ imgUrl }: BlockImage) => toSafeImageUrl(imgUrl);
  /**
   * Looks at the first tag only, so 'video' further back in the list doesn't count.
   */
  protected readonly isVideo = ({ tags }: BlockImage) => tags?.[0] === 'video';

  protected async playVideo({ fileName = '' }: BlockImage): Promise<void> {
    // The file name holds both the id of the video and its player. A missing name is parsed as an
    // empty string.
    const { id, player } = parseVideoFileName(fileName);
    await this.moreInfo.previewVideo(id, player);
  }

  protected setCaption(index: number, caption: string): void {
    const images = [...this.images()];
    const image = images[index];
    // A caption may arrive for a position that no longer exists. Without this check, the spread
    // below would create a picture that has nothing but a caption.
    if (!image) return;

    // Replaces the picture with a copy, because the array copied above still shares its objects
    // with the input.
    images[index] = { ...image, caption };
    this.changed.emit(images);
  }

  protected removePicture(index: number): void {
    // Compares positions because a picture may have no uuid, which is also why the template falls
    // back to $index for tracking.
    this.changed.emit(this.images().filter((_, imageIndex) => imageIndex !== index));
  }

  protected movePicture({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    // The drop list has one item for each picture, in the same order, so the positions from the
    // drop event are also indexes into images().
    this.changed.emit(withItemMoved(this.images(), previousIndex, currentIndex));
  }
}
