/*
 * Offers two ways to add a file, a hidden file field and a drop area, and both end in `addMedia`
 * with a single file. Once the parent passes an item as `clubMedia`, the template shows its
 * thumbnail and a button to change it. Uploading, the media library and the change itself are left
 * to the parent, which listens to the outputs.
 */
import { Component, computed, type ElementRef, inject, input, output, viewChild } from '@angular/core';
import { CameraService } from '@app/platform/data/camera.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';

/** Shows the chosen picture or video, or an empty area to add one. Files can be dropped here. */
@Component({
  selector: 'app-media-drop',
  imports: [ionic, DndDirective, TranslatePipe],
  template: `
    <input
      #chooser
      type="file"
      hidden
      accept="image/jpeg,image/png,image/webp,video/mp4,video/quicktime,video/webm"
      (change)="emitFirstFile(chooser.files); chooser.value = ''"
    />
    <div appDnd (fileDropped)="emitFirstFile($event)">
      @if (clubMedia(); as item) {
        <div class="chosen">
          <img
            class="medium"
            [class.cutOut]="item.bgRemoved"
            [src]="storage + item.thumbsDirectory + '/d.png'"
            alt=""
          />
          <b class="clip">{{ item.originalFileName }}</b>
          <ion-button fill="outline" size="small" (click)="changeMedia.emit($event)">
            {{ 'Vimbly.builder.components.media.changeMedia' | translate }}
          </ion-button>
        </div>
      } @else {
        <button type="button" class="place" (click)="openFilePicker()">
          <ion-icon name="cloud-upload-outline" />
          <b>{{ 'Vimbly.builder.components.media.addMedia' | translate }}</b>
          <span class="soft">{{ 'Vimbly.builder.components.media.fileTypes' | translate }}</span>
        </button>
        <ion-button fill="outline" expand="block" (click)="pickMedia.emit()">
          <ion-icon slot="start" name="images-outline" />
          {{ 'Vimbly.builder.components.media.media' | translate }}
        </ion-button>
      }
    </div>
  `,
  styleUrls: ['./sections.css', './media-drop.component.css'],
})
export class MediaDropComponent {
  private readonly camera = inject(CameraService);

  readonly clubMedia = input<ClubMedia>();

  readonly addMedia = output<File>();
  readonly pickMedia = output<void>();
  /**
   * Carries the click event, unlike `pickMedia`, which only signals the request.
   */
  readonly changeMedia = output<Event>();

  private readonly fileField = viewChild.required<ElementRef<HTMLInputElement>>('chooser');
  /**
   * Ends with a slash because the template appends the thumbnail directory directly: a directory
   * `a/b` gives the storage address followed by `/a/b/d.png`.
   */
  protected readonly storage = `${Environment.mediaStorage}/`;
  /**
   * False while no item is chosen, too.
   */
  readonly isVideo = computed(() => !!this.clubMedia()?.mimeType.includes('video'));

  /**
   * The service gets the hidden field itself. A selection in that field is reported by its change
   * event, so nothing is returned here.
   */
  async openFilePicker(): Promise<void> {
    await this.camera.chooseFilesIn(this.fileField().nativeElement);
  }

  /**
   * Takes the file list of the field as well as dropped files. Null or an empty list emits
   * nothing, and with several files only the first counts. The template empties the field after
   * this call, so choosing the same file again still fires a change event.
   */
  protected emitFirstFile(files: ArrayLike<File> | null): void {
    const file = files?.[0];
    if (file) {
      this.addMedia.emit(file);
    }
  }
}
