import { Component, computed, inject, type OnDestroy, signal, viewChild, viewChildren } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ClubMedia } from '@common/wire/media';
import type {
  VimblyMediaListItem,
  VimblyMediaSectionData,
  VimblyMediaSettings,
  VimblyPost,
} from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { mediaSettings } from '../data/new-post.service';
import { PostMediaService } from '../data/post-media.service';
import { VimblySectionScreen } from '../data/sections';
import { DrillLinkComponent } from './drill-link.component';
import { MediaDropComponent } from './media-drop.component';
import { MediaSettingsComponent } from './media-settings.component';
import { SectionFrameComponent } from './section-frame.component';

/** How long the button for the camera stays disabled after a tap, so that a second tap does nothing. */
const WALK_ON_DELAY_MS = 2000;

type Placement = NonNullable<VimblyMediaSectionData['mediaPlacement']>;

const isVideo = (item?: ClubMedia) => !!item?.mimeType.includes('video');

/** The section of the builder for a post's pictures and videos. */
@Component({
  selector: 'app-vimbly-media-section',
  imports: [
    ionic,
    DrillLinkComponent,
    MediaDropComponent,
    MediaSettingsComponent,
    SectionFrameComponent,
    TranslatePipe,
  ],
  templateUrl: './vimbly-media-section.component.html',
  styleUrls: ['./sections.css', './vimbly-media-section.component.css'],
})
export class VimblyMediaSectionComponent extends VimblySectionScreen<'Media'> implements OnDestroy {
  private readonly language = inject(LanguageService);
  private readonly mediaDialogs = inject(PostMediaService);
  private readonly alerts = inject(AlertsService);

  private readonly singleMediaDrop = viewChild<MediaDropComponent>('single');
  private readonly listMediaDrops = viewChildren<MediaDropComponent>('place');
  private hasChanges = false;

  protected readonly isVideo = isVideo;
  protected readonly shapes = ['Square', 'Landscape', 'Portrait'] as const;
  /**
   * Where the picture or video can be shown: in front of the design, behind it or nowhere. The list is empty if the
   * user can't choose.
   */
  protected readonly placements = computed((): Placement[] => {
    const { type, format } = this.post();
    const { mediaPlacement: currentPlacement } = this.data();
    if (type === 'fixtures' || currentPlacement === undefined) return [];

    const allPlacements: Placement[] = ['None', 'Foreground', 'Background'];
    if (format !== 'Reel') return allPlacements;
    const placementInReels = type === 'results' ? 'Background' : 'Foreground';
    // If the post is turned into a reel, its current placement stays available.
    return allPlacements.filter((placement) =>
      ['None', placementInReels, currentPlacement].includes(placement),
    );
  });
  protected readonly canBePolaroid = computed(() => {
    const { mediaPlacement, hasPolaroid } = this.data();
    const isAboutMatch = ['result', 'teamsheet'].includes(this.post().type);
    return mediaPlacement === 'Foreground' && (isAboutMatch || !!hasPolaroid);
  });
  /**
   * The pictures and videos in the list. If there are none, the list has one empty item, to which the first one can be
   * added.
   */
  protected readonly mediaItems = computed((): VimblyMediaListItem[] => {
    const { mediaList = [] } = this.data();
    return mediaList.length ? mediaList : [newItem()];
  });
  protected readonly mediaOptionsOpen = signal(true);
  protected readonly walkOnStarted = signal(false);

  ngOnDestroy(): void {
    if (this.hasChanges) {
      this.update({}, { updateThumb: true });
    }
  }

  /** The settings that people can change for a picture or video, in this type of post. */
  protected getSettingNames(item: ClubMedia | undefined, isSingle: boolean) {
    const { type } = this.post();
    // A video from the drill library isn't an item of the club's media library.
    const isDrillVideo = isSingle && !item && !!this.data().filePathMp4;
    const hasSound = isVideo(item) || isDrillVideo;
    const isPhotoReel = type === 'polaroidReel';
    const isDrillReel = type === 'drillReel';
    const availableSettings = {
      mediaScale: !isPhotoReel,
      positionX: !isPhotoReel && !isDrillReel,
      positionY: !isPhotoReel && !isDrillReel,
      brightness: !isDrillReel,
      videoStart: isDrillReel || hasSound,
      duration: !isSingle && isPhotoReel,
      volume: hasSound,
    };
    const names = Object.keys(availableSettings) as (keyof typeof availableSettings)[];
    return names.filter((name) => availableSettings[name]);
  }

  protected setMediaPlacement(mediaPlacement: Placement): void {
    this.change({ mediaPlacement });
  }

  protected setPolaroidFormat(polaroidFormat: VimblyMediaSectionData['polaroidFormat']): void {
    this.change({ polaroidFormat });
  }

  /** Changes the settings of a picture or video. Without `listIndex`, it is the only one on the post. */
  protected changeSettings(changes: Partial<VimblyMediaSettings>, listIndex?: number): void {
    const newSettings = { ...this.getSettings(listIndex), ...changes };
    if (listIndex === undefined) {
      this.change({ mediaSettings: newSettings });
    } else {
      this.changeItem(listIndex, { mediaSettings: newSettings });
    }
  }

  private getSettings(listIndex?: number): VimblyMediaSettings {
    if (listIndex === undefined) return { ...mediaSettings(), ...this.data().mediaSettings };
    return this.mediaItems()[listIndex]?.mediaSettings ?? mediaSettings();
  }

  protected async addMedia(file: File, listIndex?: number): Promise<void> {
    const isSingle = listIndex === undefined;
    if (isSingle && file.type === 'video/quicktime') {
      // The server would refuse this video format after the upload, so refuse it now.
      this.showInvalidTypeMessage(file.type);
      return;
    }
    const item = await this.mediaDialogs.addMedia({ file });
    this.useMedia(item, listIndex);
  }

  protected async pickMedia(listIndex?: number): Promise<void> {
    const item = await this.mediaDialogs.pickMedia();
    this.useMedia(item, listIndex);
  }

  protected async removeBackground(listIndex?: number): Promise<void> {
    const media = this.getMedia(listIndex);
    const itemWithoutBackground = await this.mediaDialogs.addMedia({ media, removeBg: true });
    this.useMedia(itemWithoutBackground, listIndex);
  }

  /** Opens the menu of a picture or video, and does what the user chooses there. */
  protected async changeMedia(event: Event, listIndex?: number): Promise<void> {
    const choice = await this.mediaDialogs.changeMedia(event);
    if (choice === 'mediaLibrary') {
      await this.pickMedia(listIndex);
    }
    if (choice === 'edit') {
      const editedItem = await this.mediaDialogs.addMedia({ media: this.getMedia(listIndex) });
      this.useMedia(editedItem, listIndex);
    }
    if (choice === 'upload') {
      const mediaDrop = listIndex === undefined ? this.singleMediaDrop() : this.listMediaDrops()[listIndex];
      void mediaDrop?.openFilePicker();
    }
    if (choice === 'remove') {
      this.removeMedia(listIndex);
    }
  }

  private removeMedia(listIndex?: number): void {
    if (listIndex === undefined) {
      this.change({ clubMedia: undefined, mediaPlacement: 'None' });
    } else {
      this.changeItem(listIndex, { clubMedia: undefined, caption: '' });
    }
  }

  protected async editMask(listIndex?: number): Promise<void> {
    const media = this.getMedia(listIndex);
    if (!media) return;

    const { maskFilename } = this.getSettings(listIndex);
    const result = await this.mediaDialogs.editMask(media, maskFilename, this.post(), this.currentClub());
    if (result) {
      this.changeSettings({ maskFilename: result === 'delete' ? undefined : result }, listIndex);
    }
  }

  /** Films a player who walks into the picture, and uses the video for the post. */
  protected async walkon(): Promise<void> {
    if (this.walkOnStarted()) return;

    this.walkOnStarted.set(true);
    setTimeout(() => this.walkOnStarted.set(false), WALK_ON_DELAY_MS);
    const { clubMedia } = await this.vimblyBuilderService().walkOn();
    this.useMedia(clubMedia);
  }

  protected addMediaToList(): void {
    this.update({ mediaList: [...this.mediaItems(), newItem()] });
  }

  protected changeItem(index: number, changes: Partial<VimblyMediaListItem>): void {
    const mediaList = this.mediaItems().map((item, itemIndex) =>
      itemIndex === index ? { ...item, ...changes } : item,
    );
    this.change({ mediaList });
    this.showInPreview(`Photo${index}`);
  }

  private getMedia(listIndex?: number): ClubMedia | undefined {
    return listIndex === undefined ? this.data().clubMedia : this.mediaItems()[listIndex]?.clubMedia;
  }

  /** Puts a new picture or video in place. The mask of the previous one is removed. */
  private useMedia(clubMedia?: ClubMedia, listIndex?: number): void {
    if (!clubMedia) return;
    if (listIndex !== undefined) {
      this.useMediaInList(clubMedia, listIndex);
      return;
    }

    this.mediaOptionsOpen.set(true);
    const isUnsupported = clubMedia.originalFileLocation.toLowerCase().includes('.mov');
    if (isUnsupported) {
      this.removeUnsupportedVideo(clubMedia);
      return;
    }

    const postChanges: Partial<VimblyPost> = {};
    if (this.post().playMode === 'imagePause' && isVideo(clubMedia)) {
      postChanges.playMode = 'play';
    }
    const sectionChanges = {
      clubMedia,
      mediaSettings: { ...this.getSettings(), maskFilename: undefined },
      mediaPlacement: this.getDefaultPlacement(clubMedia),
    };
    this.change(sectionChanges, postChanges);
  }

  private useMediaInList(clubMedia: ClubMedia, index: number): void {
    const currentCaption = this.mediaItems()[index]?.caption;
    this.changeItem(index, {
      clubMedia,
      isVideo: isVideo(clubMedia),
      caption: currentCaption || this.getDefaultCaption(clubMedia),
      mediaSettings: { ...this.getSettings(index), maskFilename: undefined },
    });
  }

  /** People without a background are shown in front of the design, and other pictures behind it. */
  private getDefaultPlacement(clubMedia: ClubMedia): Placement {
    const { type, format } = this.post();
    if (type === 'fixtures') return 'Background';
    const hasBackgroundLayer = format !== 'Reel' || type === 'results';
    const isCutOutPerson = clubMedia.bgRemoved;
    return hasBackgroundLayer && !isCutOutPerson ? 'Background' : 'Foreground';
  }

  /** In Brivel's own club, the default caption is the number of the club that the item comes from. */
  private getDefaultCaption({ dravoVoucherId }: ClubMedia): string {
    const isBrivelClub = this.currentClub().club === 'brivel';
    const clubNumberOfItem = String(dravoVoucherId);
    return isBrivelClub ? clubNumberOfItem : '';
  }

  /** Removes a video whose format no template supports. */
  private removeUnsupportedVideo({ mimeType }: ClubMedia): void {
    this.change({ clubMedia: undefined, mediaPlacement: 'None' });
    this.showInvalidTypeMessage(mimeType);
  }

  private showInvalidTypeMessage(mimeType: string): void {
    const explanation = this.language.text('Vimbly.builder.components.media.cantHandle');
    void this.alerts.showMessage(
      'Vimbly.builder.components.media.invalidType',
      markup`${explanation} <strong>${mimeType}</strong>`,
    );
  }

  /** Changes the section, and remembers to update the thumbnail when it closes. */
  protected change(
    sectionChanges: Partial<VimblyMediaSectionData>,
    postChanges: Partial<VimblyPost> = {},
  ): void {
    this.hasChanges = true;
    this.update(sectionChanges, postChanges);
  }
}

const newItem = (): VimblyMediaListItem => ({
  mediaSettings: mediaSettings({ videoStart: 0, contrast: 100, duration: 6 }),
  caption: '',
  mediaOptionsOpen: false,
});
