import { inject, Injectable, signal, type Type } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { ClubMedia } from '@common/wire/media';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost, VimblyPostType, VimblySection, VimblySectionType } from '@common/wire/vimbly';
import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';
import {
  clubMediaPicker,
  sectionScreens,
  vimblyBuilder,
  vimblyPreview,
  walkOnRecorder,
} from '../vimbly.screens';
import { EditMediaService } from './edit-media.service';
import { NewPostService, type StartData } from './new-post.service';
import { RenderingService } from './rendering.service';
import { PostUpdater, sectionOf, withChangedSection, type VimblySectionScreen } from './sections';
import { VimblyPlayerVisService } from './vimbly-player-vis.service';

/** The state of an open builder that its sections share. */
export interface OpenBuilder {
  postUpdater: PostUpdater;
  /** The index and the type of the open section. Undefined and empty if none is open. */
  lastSection: BehaviorSubject<number | undefined>;
  desktopSection: BehaviorSubject<VimblySectionType | ''>;
}

/** The unsaved posts of a club on this device. */
export interface BuilderBackup {
  socialPost?: VimblyPost;
  /** The server's version of the post, to detect what others have changed since. */
  base?: VimblyPost;
  key?: string;
  /** Older posts that were never saved. */
  others?: readonly BuilderBackup[];
}

type StoredPost = BuilderBackup & { socialPost: VimblyPost };

const BACKUPS = draftStorageKeys.post;

/** Opens the builder for posts, and moves between its sections. */
@Injectable({ providedIn: 'root' })
export class VimblyBuilderService {
  private readonly account = inject(UserAccountService);
  private readonly mediaEditor = inject(EditMediaService);
  private readonly platform = inject(PlatformService);
  private readonly modals = inject(ModalService);
  private readonly alerts = inject(AlertsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly newPosts = inject(NewPostService);
  private readonly player = inject(VimblyPlayerVisService);
  private readonly rendering = inject(RenderingService);

  /** Increases whenever a backup is stored or deleted, so that lists can update. */
  readonly backupChangeCount = signal(0);
  /** The posts that are open in a builder. */
  private readonly openPosts = new Set<PostUpdater>();
  get isBuilderOpen(): boolean {
    return this.openPosts.size > 0;
  }

  /** The builder whose section was opened most recently. */
  private lastModParams?: OpenBuilder;

  /**
   * Creates a post and opens it. If `restore` is true, an unsaved post on this device is opened instead, if there is
   * one. Returns the saved post, or undefined.
   */
  async startTemplate(
    type?: VimblyPostType,
    restore = false,
    start?: StartData,
  ): Promise<{ vimblyPost: VimblyPost } | undefined> {
    const club = await this.club();
    const kept = restore ? await this.findUnsavedNewPost(club.dravoVoucherId) : undefined;
    const post = kept?.socialPost ?? (type && (await this.createPost(type, start)));
    return post && this.openBuilder(withClubColours(post, club), club, false, kept);
  }

  /** The person's latest post on this device that was never saved. */
  async findUnsavedNewPost(dravoVoucherId: number): Promise<StoredPost | undefined> {
    const posts = await this.loadOwnBackups(dravoVoucherId);
    return posts.find(({ socialPost }) => !(socialPost.vimblyPostId > 0));
  }

  private async loadOwnBackups(dravoVoucherId: number): Promise<StoredPost[]> {
    const { others = [], ...latest } = (await this.getBackedUpFields(dravoVoucherId)) ?? {};
    const { userAccountId } = this.account.getCurrentUser();
    return [latest, ...others].filter(
      (one): one is StoredPost =>
        !!one.socialPost?.sections && one.socialPost.userAccountId === userAccountId,
    );
  }

  /** Creates a post without opening the builder. */
  async createPost(type: VimblyPostType, start?: StartData): Promise<VimblyPost> {
    const club = await this.club();
    return withClubColours(
      await this.newPosts.createPost(type, club, this.account.getCurrentUser(), start),
      club,
    );
  }

  /**
   * Opens the builder and returns the saved post, or undefined. If `thumbnailOnly` is true, only the post's thumbnail
   * is updated, without showing anything. `kept` is a backup from this device.
   */
  async openBuilder(
    post: VimblyPost,
    club?: ClubRecord,
    thumbnailOnly = false,
    kept?: BuilderBackup,
  ): Promise<{ vimblyPost: VimblyPost } | undefined> {
    const currentClub = club ?? (await this.club());
    if (thumbnailOnly) return this.updateThumbnail(post, currentClub);

    // A phone may have closed the page before the last changes were saved.
    const unsaved = kept ?? (await this.findUnsavedChanges(post, currentClub));
    const inputs = { socialPostUpdater: new PostUpdater(unsaved?.socialPost ?? post), currentClub };
    if (unsaved) {
      const { key, socialPost, base = socialPost } = unsaved;
      Object.assign(inputs.socialPostUpdater, { key, base });
    }
    this.openPosts.add(inputs.socialPostUpdater);
    try {
      return await this.modals.open(vimblyBuilder, inputs, { cssClass: 'modal-fullscreen' });
    } finally {
      this.openPosts.delete(inputs.socialPostUpdater);
    }
  }

  private async findUnsavedChanges(
    { vimblyPostId, modified }: VimblyPost,
    { dravoVoucherId }: ClubRecord,
  ): Promise<StoredPost | undefined> {
    if (!(vimblyPostId > 0)) return undefined;
    const posts = await this.loadOwnBackups(dravoVoucherId);
    // If the person has changed the post on another device since, the backup is outdated.
    return posts.find(
      ({ socialPost }) => socialPost.vimblyPostId === vimblyPostId && socialPost.modified === modified,
    );
  }

  private async updateThumbnail(post: VimblyPost, club: ClubRecord) {
    try {
      return { vimblyPost: await this.rendering.createThumbnail(post, club) };
    } catch (error) {
      if (error instanceof RequestError) return undefined;
      throw error;
    }
  }

  /** Opens a section in the builder. Sections without a screen are ignored. */
  openSection(section: VimblySection, open: OpenBuilder): void {
    if (!sectionScreens[section.type]) return;
    this.lastModParams = open;
    const { sections } = open.postUpdater.value;
    open.lastSection.next(sections.findIndex(({ type }) => type === section.type));
    open.desktopSection.next(section.type);
  }

  next(): void {
    this.step(1);
  }

  previous(): void {
    this.step(-1);
  }

  /** The next or previous section that people can open. */
  findNeighbour(
    { sections }: Pick<VimblyPost, 'sections'>,
    index: number,
    step: 1 | -1,
  ): VimblySection | undefined {
    const others = step > 0 ? sections.slice(index + 1) : sections.slice(0, Math.max(index, 0)).reverse();
    return others.find(({ hidden, type }) => !hidden && sectionScreens[type]);
  }

  async sectionComponent(type: VimblySectionType): Promise<Type<VimblySectionScreen<never>> | undefined> {
    return (await sectionScreens[type]?.()) as Type<VimblySectionScreen<never>> | undefined;
  }

  /** Shows the generated image or video. If the person wants to change it, the builder opens. */
  async openPreview(post: VimblyPost): Promise<void> {
    const look = { cssClass: 'modal-fullscreen' };
    const answer = await this.player.whileHidden(() =>
      this.modals.open(vimblyPreview, { vimblyPost: post }, look),
    );
    const isOpen = [...this.openPosts].some(({ value }) => value.vimblyPostId === post.vimblyPostId);
    if (answer === 'edit' && !isOpen) {
      await this.openBuilder(post);
    }
  }

  /** Opens the media library with an item. Returns the item that the person chooses. */
  openMedia(selectedMedia?: ClubMedia): Promise<ClubMedia | undefined> {
    const look = { cssClass: 'mediaModal', backdropDismiss: false };
    return this.modals.open(clubMediaPicker, { editMode: true, selectedMedia }, look);
  }

  /**
   * Films a player walking on, and removes the background. This only works in the iPhone app. Returns the finished
   * video, if there is one.
   */
  async walkOn(): Promise<{ clubMedia?: ClubMedia }> {
    if (this.platform.name === 'ios' || location.hostname === Environment.developmentHostName) {
      const look = { cssClass: ['modal-fullscreen', 'walk-on-cam'], backdropDismiss: false };
      const filmed = await this.player.whileHidden(() => this.modals.open(walkOnRecorder, {}, look));
      if (!filmed) return {};
      const edited = await this.player.whileHidden(() =>
        this.mediaEditor.editClubMedia(filmed.clubMedia, true),
      );
      return edited?.clubMedia ? { clubMedia: edited.clubMedia } : {};
    }
    void this.alerts.showMessage('Vimbly.home.walkonCam', 'Vimbly.home.walkonCamIosOnly');
    return {};
  }

  /** Stores a backup of a post on the device, or deletes it if `fields` is missing. Backups of other posts are kept. */
  async backUpPost(
    key: string | undefined,
    dravoVoucherId: number,
    fields?: Pick<BuilderBackup, 'socialPost' | 'base'>,
  ): Promise<void> {
    const { others: earlier = [], ...latest } = (await this.getBackedUpFields(dravoVoucherId)) ?? {};
    const rest = [latest, ...earlier].filter((one) => one.socialPost && one.key !== key);
    const [first, ...others] = fields ? [{ ...fields, key }, ...rest] : rest;
    await this.backUpLocalFields({ ...first, others }, dravoVoucherId);
  }

  async backUpLocalFields(fields: BuilderBackup, dravoVoucherId: number): Promise<void> {
    const all = { ...(await this.backups()), [dravoVoucherId]: fields };
    await this.storage.set(BACKUPS, JSON.stringify(all));
    this.backupChangeCount.update((count) => count + 1);
  }

  /** Undefined if the club has no backups. */
  async getBackedUpFields(dravoVoucherId: number): Promise<BuilderBackup | undefined> {
    const all = await this.backups();
    return all ? all[dravoVoucherId] : {};
  }

  private async backups(): Promise<Record<number, BuilderBackup> | undefined> {
    const text = await this.storage.get(BACKUPS);
    return text ? (JSON.parse(text) as Record<number, BuilderBackup>) : undefined;
  }

  private step(by: 1 | -1): void {
    const open = this.lastModParams;
    const section = open && this.findNeighbour(open.postUpdater.value, open.lastSection.value ?? -1, by);
    if (section) {
      this.openSection(section, open);
    }
  }

  private club(): Promise<ClubRecord> {
    return firstValueFrom(
      this.account.clubService.currentClub.pipe(filter(({ dravoVoucherId }) => dravoVoucherId > 0)),
    );
  }
}

/** Gives a new post the club's colours. */
function withClubColours(post: VimblyPost, { branding }: ClubRecord): VimblyPost {
  const section = sectionOf(post, 'Branding');
  if (!section || section.data.colours) return post;
  return withChangedSection(post, 'Branding', { colours: clubColours(branding) });
}

export const clubColours = ({ bgColor = '', textColor = '', highlight = '' }: ClubRecord['branding']) => ({
  primary: bgColor,
  primaryContrast: textColor,
  secondary: highlight,
  secondaryContrast: '#ffffff',
});
