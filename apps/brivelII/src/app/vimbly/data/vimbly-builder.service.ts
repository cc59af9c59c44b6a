import { inject, Service, signal, type Type } from '@angular/core';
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
  /** The index of the open section, or undefined if no section is open. */
  lastSection: BehaviorSubject<number | undefined>;
  /** The type of the open section, or an empty text if no section is open. */
  desktopSection: BehaviorSubject<VimblySectionType | ''>;
}

/** The latest unsaved post of a club on this device. */
export interface BuilderBackup {
  socialPost?: VimblyPost;
  /** The server's version on which the changes are based. It shows what other people have changed in the meantime. */
  base?: VimblyPost;
  key?: string;
  /** Earlier unsaved posts of the same club. */
  others?: readonly BuilderBackup[];
}

/** An unsaved post on this device. */
type StoredPost = BuilderBackup & { socialPost: VimblyPost };

const BACKUPS = draftStorageKeys.post;

/** Opens the builder for posts, and moves between its sections. */
@Service()
export class VimblyBuilderService {
  private readonly account = inject(UserAccountService);
  private readonly mediaEditor = inject(EditMediaService);
  private readonly platform = inject(PlatformService);
  private readonly modals = inject(ModalService);
  private readonly alerts = inject(AlertsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly newPosts = inject(NewPostService);
  private readonly previewVisibility = inject(VimblyPlayerVisService);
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
   * Creates a post and opens it in the builder. With `restore`, opens an unsaved post on this device instead, if there
   * is one. Returns the post if it was saved.
   */
  async startTemplate(
    type?: VimblyPostType,
    restore = false,
    start?: StartData,
  ): Promise<{ vimblyPost: VimblyPost } | undefined> {
    const club = await this.waitForClub();
    const backup = restore ? await this.findUnsavedNewPost(club.dravoVoucherId) : undefined;
    if (backup) {
      return this.openBuilder(withClubColours(backup.socialPost, club), club, false, backup);
    }
    if (!type) return undefined;
    const post = await this.createPost(type, start);
    return this.openBuilder(post, club);
  }

  /** The user's latest post on this device that was never saved. */
  async findUnsavedNewPost(dravoVoucherId: number): Promise<StoredPost | undefined> {
    const posts = await this.loadOwnBackups(dravoVoucherId);
    const isSaved = ({ socialPost }: StoredPost) => socialPost.vimblyPostId > 0;
    return posts.find((post) => !isSaved(post));
  }

  /** Loads the unsaved posts of the signed-in person. Others may use the same device. */
  private async loadOwnBackups(dravoVoucherId: number): Promise<StoredPost[]> {
    const { others = [], ...latestBackup } = (await this.getBackedUpFields(dravoVoucherId)) ?? {};
    const { userAccountId } = this.account.getCurrentUser();
    const isOwnPost = (backup: BuilderBackup): backup is StoredPost =>
      !!backup.socialPost?.sections && backup.socialPost.userAccountId === userAccountId;
    return [latestBackup, ...others].filter(isOwnPost);
  }

  /** Creates a post without opening the builder. */
  async createPost(type: VimblyPostType, start?: StartData): Promise<VimblyPost> {
    const club = await this.waitForClub();
    const post = await this.newPosts.createPost(type, club, this.account.getCurrentUser(), start);
    return withClubColours(post, club);
  }

  /**
   * Opens the builder, and returns the post if it was saved. With `thumbnailOnly`, no page opens, and only the post's
   * thumbnail is updated. `backup` contains unsaved changes from this device.
   */
  async openBuilder(
    post: VimblyPost,
    club?: ClubRecord,
    thumbnailOnly = false,
    backup?: BuilderBackup,
  ): Promise<{ vimblyPost: VimblyPost } | undefined> {
    const currentClub = club ?? (await this.waitForClub());
    if (thumbnailOnly) return this.updateThumbnail(post, currentClub);

    // A phone may have closed the page before the last changes were saved.
    const unsavedChanges = backup ?? (await this.findUnsavedChanges(post, currentClub));
    const socialPostUpdater = new PostUpdater(unsavedChanges?.socialPost ?? post);
    if (unsavedChanges) {
      socialPostUpdater.backupKey = unsavedChanges.key;
      socialPostUpdater.serverPost = unsavedChanges.base ?? unsavedChanges.socialPost;
    }
    this.openPosts.add(socialPostUpdater);
    try {
      const inputs = { socialPostUpdater, currentClub };
      return await this.modals.open(vimblyBuilder, inputs, { cssClass: 'modal-fullscreen' });
    } finally {
      this.openPosts.delete(socialPostUpdater);
    }
  }

  private async findUnsavedChanges(post: VimblyPost, club: ClubRecord): Promise<StoredPost | undefined> {
    const isSavedPost = post.vimblyPostId > 0;
    if (!isSavedPost) return undefined;

    const backups = await this.loadOwnBackups(club.dravoVoucherId);
    // If the user has changed the post on another device since, the backup is outdated.
    return backups.find(
      ({ socialPost }) =>
        socialPost.vimblyPostId === post.vimblyPostId && socialPost.modified === post.modified,
    );
  }

  /** Creates the thumbnail of a post again, without opening the builder. Returns undefined if the server refuses. */
  async updateThumbnail(
    post: VimblyPost,
    club?: ClubRecord,
  ): Promise<{ vimblyPost: VimblyPost } | undefined> {
    const currentClub = club ?? (await this.waitForClub());
    try {
      const vimblyPost = await this.rendering.createThumbnail(post, currentClub);
      return { vimblyPost };
    } catch (error) {
      if (error instanceof RequestError) return undefined;
      throw error;
    }
  }

  /** Opens a section in the builder. Sections without a screen are ignored. */
  openSection(section: VimblySection, builder: OpenBuilder): void {
    if (!sectionScreens[section.type]) return;

    this.lastModParams = builder;
    const { sections } = builder.postUpdater.value;
    builder.lastSection.next(sections.findIndex(({ type }) => type === section.type));
    builder.desktopSection.next(section.type);
  }

  next(): void {
    this.openNeighbour(1);
  }

  previous(): void {
    this.openNeighbour(-1);
  }

  /** The next or previous section that people can open. */
  findNeighbour(
    { sections }: Pick<VimblyPost, 'sections'>,
    currentIndex: number,
    step: 1 | -1,
  ): VimblySection | undefined {
    const nextSections = sections.slice(currentIndex + 1);
    const previousSections = sections.slice(0, Math.max(currentIndex, 0)).reverse();
    const nearestFirst = step === 1 ? nextSections : previousSections;
    return nearestFirst.find(({ hidden, type }) => !hidden && sectionScreens[type]);
  }

  async sectionComponent(type: VimblySectionType): Promise<Type<VimblySectionScreen<never>> | undefined> {
    const component = await sectionScreens[type]?.();
    return component as Type<VimblySectionScreen<never>> | undefined;
  }

  /** Shows the generated image or video. If the user wants to change it, the builder opens. */
  async openPreview(post: VimblyPost): Promise<void> {
    const modalStyle = { cssClass: 'modal-fullscreen' };
    const answer = await this.previewVisibility.whileHidden(() =>
      this.modals.open(vimblyPreview, { vimblyPost: post }, modalStyle),
    );
    const isOpenInBuilder = [...this.openPosts].some(({ value }) => value.vimblyPostId === post.vimblyPostId);
    if (answer === 'edit' && !isOpenInBuilder) {
      await this.openBuilder(post);
    }
  }

  /** Opens the media library with an item. Returns the item that the user chooses. */
  openMedia(selectedMedia?: ClubMedia): Promise<ClubMedia | undefined> {
    const modalStyle = { cssClass: 'mediaModal', backdropDismiss: false };
    return this.modals.open(clubMediaPicker, { editMode: true, selectedMedia }, modalStyle);
  }

  /**
   * Films a player who walks into the picture, and removes the background. This only works in the iPhone app. Returns
   * the finished video, if there is one.
   */
  async walkOn(): Promise<{ clubMedia?: ClubMedia }> {
    const isDevelopment = location.hostname === Environment.developmentHostName;
    if (this.platform.name !== 'ios' && !isDevelopment) {
      void this.alerts.showMessage('Vimbly.home.walkonCam', 'Vimbly.home.walkonCamIosOnly');
      return {};
    }

    const modalStyle = { cssClass: ['modal-fullscreen', 'walk-on-cam'], backdropDismiss: false };
    const recording = await this.previewVisibility.whileHidden(() =>
      this.modals.open(walkOnRecorder, {}, modalStyle),
    );
    if (!recording) return {};

    const editedMedia = await this.previewVisibility.whileHidden(() =>
      this.mediaEditor.editRecording(recording.clubMedia),
    );
    return editedMedia?.clubMedia ? { clubMedia: editedMedia.clubMedia } : {};
  }

  /** Stores a backup of a post on the device, or deletes it if `backup` is missing. Backups of other posts are kept. */
  async backUpPost(
    key: string | undefined,
    dravoVoucherId: number,
    backup?: Pick<BuilderBackup, 'socialPost' | 'base'>,
  ): Promise<void> {
    const storedFields = (await this.getBackedUpFields(dravoVoucherId)) ?? {};
    const { others: olderBackups = [], ...latestBackup } = storedFields;
    const otherPosts = [latestBackup, ...olderBackups].filter(
      (storedBackup) => storedBackup.socialPost && storedBackup.key !== key,
    );
    const newBackups = backup ? [{ ...backup, key }, ...otherPosts] : otherPosts;
    const [newestBackup, ...others] = newBackups;
    await this.backUpLocalFields({ ...newestBackup, others }, dravoVoucherId);
  }

  async backUpLocalFields(fields: BuilderBackup, dravoVoucherId: number): Promise<void> {
    const previousBackups = await this.loadBackups();
    const backups = { ...previousBackups, [dravoVoucherId]: fields };
    await this.storage.set(BACKUPS, JSON.stringify(backups));
    this.backupChangeCount.update((count) => count + 1);
  }

  /** The backups of a club, or undefined if it has none. */
  async getBackedUpFields(dravoVoucherId: number): Promise<BuilderBackup | undefined> {
    const backups = await this.loadBackups();
    return backups ? backups[dravoVoucherId] : {};
  }

  /** The backups of all clubs, by the clubs' ids. */
  private async loadBackups(): Promise<Record<number, BuilderBackup> | undefined> {
    const storedText = await this.storage.get(BACKUPS);
    return storedText ? (JSON.parse(storedText) as Record<number, BuilderBackup>) : undefined;
  }

  /** Opens the next or previous section of the builder. */
  private openNeighbour(direction: 1 | -1): void {
    const builder = this.lastModParams;
    if (!builder) return;

    const currentIndex = builder.lastSection.value ?? -1;
    const section = this.findNeighbour(builder.postUpdater.value, currentIndex, direction);
    if (section) {
      this.openSection(section, builder);
    }
  }

  private waitForClub(): Promise<ClubRecord> {
    const loadedClub = this.account.clubService.currentClub.pipe(
      filter(({ dravoVoucherId }) => dravoVoucherId > 0),
    );
    return firstValueFrom(loadedClub);
  }
}

/** Uses the club's colours for a post that has none yet. */
function withClubColours(post: VimblyPost, { branding }: ClubRecord): VimblyPost {
  const brandingSection = sectionOf(post, 'Branding');
  if (!brandingSection || brandingSection.data.colours) return post;
  return withChangedSection(post, 'Branding', { colours: clubColours(branding) });
}

export const clubColours = ({ bgColor = '', textColor = '', highlight = '' }: ClubRecord['branding']) => ({
  primary: bgColor,
  primaryContrast: textColor,
  secondary: highlight,
  secondaryContrast: '#ffffff',
});
