import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { PlayPauseService } from '@app/shared/data/media/play-pause.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { mediaName } from '@common/media';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaLibraryComponent } from '../components/media-library.component';
import { isVideoItem, mediaStorageUrl, pictureUrlOf } from '../data/media-item';

/** The media library in a modal, to choose an item or to manage all of them. */
@Component({
  selector: 'app-club-media-picker',
  imports: [ionic, ModalHeadComponent, MediaLibraryComponent, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'Vimbly.builder.components.headings.' + (editMode() ? 'editMedia' : 'selectMedia') | translate"
    />
    <ion-content [scrollY]="false">
      <div class="page">
        @if (preview(); as item) {
          <figure [class.cutOut]="item.bgRemoved">
            @if (playing() === item.clubMediaId) {
              <video
                autoplay
                playsinline
                disablePictureInPicture
                controlsList="nodownload noplaybackrate"
                [muted]="true"
                [poster]="pictureUrl()"
                [src]="videoSource()"
                (play)="rememberPlayingVideo($event)"
                (ended)="playing.set(0)"
              ></video>
            } @else {
              <img [src]="pictureUrl()" [alt]="nameOf(item)" />
              @if (item.thumbnailStatus === 'processing') {
                <ion-spinner [attr.aria-label]="'mediaTools.working' | translate" />
              } @else if (isVideo()) {
                <ion-button
                  [attr.aria-label]="'mediaTools.play' | translate"
                  (click)="playing.set(item.clubMediaId)"
                >
                  <ion-icon slot="icon-only" name="play" />
                </ion-button>
              }
            }
          </figure>
        }
        <app-media-library
          [editMode]="editMode()"
          [(preview)]="preview"
          [(resourceTags)]="filterTags"
          (createGraphic)="close($event)"
        />
      </div>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!preview()" (click)="close(preview())">
          {{
            (editMode()
              ? 'Vimbly.builder.components.editMedia.createGraphic'
              : 'Vimbly.builder.components.uploadMedia.Continue'
            ) | translate
          }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrls: ['./media-tools.page.css', './club-media-picker.page.css'],
})
export class ClubMediaPickerComponent extends ModalScreen<ClubMedia> {
  private readonly media = inject(ClubMediaService);
  private readonly playPause = inject(PlayPauseService);

  /** True if the user can edit and delete items, false if they can only choose one. */
  readonly editMode = input.required<boolean>();
  /** The item that is shown first. */
  readonly selectedMedia = input<ClubMedia>();
  readonly resourceTags = input<readonly ResourceTag[]>();

  protected readonly nameOf = mediaName;
  protected readonly preview = linkedSignal(() => this.selectedMedia());
  protected readonly filterTags = linkedSignal(() => this.resourceTags() ?? []);
  /** The id of the video that is playing, or 0. */
  protected readonly playing = signal(0);
  protected readonly pictureUrl = computed(() => pictureUrlOf(this.preview() ?? {}));
  protected readonly isVideo = computed(() => isVideoItem(this.preview() ?? {}));
  protected readonly videoSource = computed(() => {
    const item = this.preview();
    return item ? mediaStorageUrl(this.media.getPreviewPath(item)) : '';
  });

  protected rememberPlayingVideo({ target }: Event): void {
    this.playPause.setLastPlaying(target as HTMLVideoElement);
  }
}
