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
  protected readonly placements = computed((): Placement[] => {
    const { type, format } = this.post();
    const { mediaPlacement: now } = this.data();
    if (type === 'fixtures' || now === undefined) return [];

    const all: Placement[] = ['None', 'Foreground', 'Background'];
    const offered = type === 'results' ? 'Background' : 'Foreground';
    // If the post is turned into a reel, its current placement stays available.
    return format === 'Reel' ? all.filter((one) => ['None', offered, now].includes(one)) : all;
  });
  protected readonly canBePolaroid = computed(
    () =>
      this.data().mediaPlacement === 'Foreground' &&
      (['result', 'teamsheet'].includes(this.post().type) || !!this.data().hasPolaroid),
  );
  protected readonly mediaItems = computed((): VimblyMediaListItem[] =>
    this.data().mediaList?.length ? (this.data().mediaList ?? []) : [newItem()],
  );
  protected readonly mediaOptionsOpen = signal(true);
  protected readonly walkOnStarted = signal(false);

  ngOnDestroy(): void {
    if (this.hasChanges) {
      this.update({}, { updateThumb: true });
    }
  }

  protected getSettingNames(item: ClubMedia | undefined, isSingle: boolean) {
    const { type } = this.post();
    // A video from the drill library isn't an item of the club's media library.
    const isFilm = isVideo(item) || (isSingle && !item && !!this.data().filePathMp4);
    const isReel = type === 'polaroidReel';
    const isFree = !isReel && type !== 'drillReel';
    const rows = {
      mediaScale: !isReel,
      positionX: isFree,
      positionY: isFree,
      brightness: type !== 'drillReel',
      videoStart: type === 'drillReel' || isFilm,
      duration: !isSingle && isReel,
      volume: isFilm,
    };
    return (Object.keys(rows) as (keyof typeof rows)[]).filter((row) => rows[row]);
  }

  protected setMediaPlacement(mediaPlacement: Placement): void {
    this.change({ mediaPlacement });
  }

  protected setPolaroidFormat(polaroidFormat: VimblyMediaSectionData['polaroidFormat']): void {
    this.change({ polaroidFormat });
  }

  /** Changes the settings of the single picture or video, or of one in the list. */
  protected changeSettings(settings: Partial<VimblyMediaSettings>, index?: number): void {
    if (index !== undefined) {
      const mine = this.mediaItems()[index]?.mediaSettings ?? mediaSettings();
      return this.changeItem(index, { mediaSettings: { ...mine, ...settings } });
    }
    this.change({ mediaSettings: { ...mediaSettings(), ...this.data().mediaSettings, ...settings } });
  }

  protected async addMedia(file: File, index?: number): Promise<void> {
    // The server would refuse this video format after the upload, so refuse it now.
    if (index === undefined && file.type === 'video/quicktime') return this.showInvalidTypeMessage(file.type);
    this.useMedia(await this.mediaDialogs.addMedia({ file }), index);
  }

  protected async pickMedia(index?: number): Promise<void> {
    this.useMedia(await this.mediaDialogs.pickMedia(), index);
  }

  protected async removeBackground(index?: number): Promise<void> {
    this.useMedia(await this.mediaDialogs.addMedia({ media: this.getMedia(index), removeBg: true }), index);
  }

  protected async changeMedia(event: Event, index?: number): Promise<void> {
    const answer = await this.mediaDialogs.changeMedia(event);
    if (answer === 'mediaLibrary') return this.pickMedia(index);

    if (answer === 'edit') {
      this.useMedia(await this.mediaDialogs.addMedia({ media: this.getMedia(index) }), index);
    }
    if (answer === 'upload') {
      (index === undefined ? this.singleMediaDrop() : this.listMediaDrops()[index])?.openFilePicker();
    }
    if (answer !== 'remove') return;
    if (index !== undefined) {
      this.changeItem(index, { clubMedia: undefined, caption: '' });
    } else {
      this.change({ clubMedia: undefined, mediaPlacement: 'None' });
    }
  }

  protected async editMask(index?: number): Promise<void> {
    const media = this.getMedia(index);
    if (!media) return;
    const settings =
      index === undefined ? this.data().mediaSettings : this.mediaItems()[index]?.mediaSettings;
    const mask = await this.mediaDialogs.editMask(
      media,
      settings?.maskFilename,
      this.post(),
      this.currentClub(),
    );
    if (mask) {
      this.changeSettings({ maskFilename: mask === 'delete' ? undefined : mask }, index);
    }
  }

  protected async walkon(): Promise<void> {
    if (this.walkOnStarted()) return;
    this.walkOnStarted.set(true);
    setTimeout(() => this.walkOnStarted.set(false), 2000);
    this.useMedia((await this.vimblyBuilderService().walkOn()).clubMedia);
  }

  protected addMediaToList(): void {
    this.update({ mediaList: [...this.mediaItems(), newItem()] });
  }

  protected changeItem(index: number, change: Partial<VimblyMediaListItem>): void {
    const mediaList = this.mediaItems().map((item, at) => (at === index ? { ...item, ...change } : item));
    this.change({ mediaList });
    this.showInPreview(`Photo${index}`);
  }

  private getMedia(index?: number): ClubMedia | undefined {
    return index === undefined ? this.data().clubMedia : this.mediaItems()[index]?.clubMedia;
  }

  /** Puts a new picture or video in place. The mask of the previous one is removed. */
  private useMedia(clubMedia?: ClubMedia, index?: number): void {
    if (!clubMedia) return;
    if (index !== undefined) {
      const { mediaSettings: settings = mediaSettings() } = this.mediaItems()[index] ?? {};
      return this.changeItem(index, {
        clubMedia,
        isVideo: isVideo(clubMedia),
        caption: this.mediaItems()[index]?.caption || this.getDefaultCaption(clubMedia),
        mediaSettings: { ...settings, maskFilename: undefined },
      });
    }

    this.mediaOptionsOpen.set(true);
    if (clubMedia.originalFileLocation.toLowerCase().includes('.mov'))
      return this.removeUnsupportedVideo(clubMedia);

    const { type, format, playMode } = this.post();
    const isBehind =
      type === 'fixtures' || (!clubMedia.bgRemoved && (format !== 'Reel' || type === 'results'));
    const settings = { ...mediaSettings(), ...this.data().mediaSettings, maskFilename: undefined };
    const mediaPlacement = isBehind ? 'Background' : 'Foreground';
    const plays: Partial<VimblyPost> =
      playMode === 'imagePause' && isVideo(clubMedia) ? { playMode: 'play' } : {};
    this.change({ clubMedia, mediaSettings: settings, mediaPlacement }, plays);
  }

  /** In Brivel's own club, the caption shows which club the item comes from. */
  private getDefaultCaption({ dravoVoucherId }: ClubMedia): string {
    return this.currentClub().club === 'brivel' ? String(dravoVoucherId) : '';
  }

  /** Removes a video whose format no template supports. */
  private removeUnsupportedVideo({ mimeType }: ClubMedia): void {
    this.change({ clubMedia: undefined, mediaPlacement: 'None' });
    this.showInvalidTypeMessage(mimeType);
  }

  private showInvalidTypeMessage(mimeType: string): void {
    void this.alerts.showMessage(
      'Vimbly.builder.components.media.invalidType',
      markup`${this.language.text('Vimbly.builder.components.media.cantHandle')} <strong>${mimeType}</strong>`,
    );
  }

  protected change(change: Partial<VimblyMediaSectionData>, post: Partial<VimblyPost> = {}): void {
    this.hasChanges = true;
    this.update(change, post);
  }
}

const newItem = (): VimblyMediaListItem => ({
  mediaSettings: mediaSettings({ videoStart: 0, contrast: 100, duration: 6 }),
  caption: '',
  mediaOptionsOpen: false,
});
