import { signal } from '@angular/core';
import { RequestError } from '@app/session/data/websocket.service';
import { mergePosts, postToSend } from '@common/posts/merge-posts';
import type { VimblyPost } from '@common/wire/vimbly';
import type { PostUpdater } from './sections';
import type { VimblyPostsService } from './vimbly-posts.service';

/** A new post is saved soon, because it needs an id. */
const FIRST_SAVE_DELAY_MS = 1000;
/** How long after the last change a post is saved. */
const SAVE_DELAY_MS = 30_000;
/** The thumbnail is updated after more saves than this. */
const MAX_SAVES_BETWEEN_THUMBNAILS = 2;

/** What the saver needs from the builder. */
interface Helpers {
  posts: Pick<VimblyPostsService, 'saveVimblyPost'>;
  /** Creates the thumbnail of a saved post, and returns the post with its new file name. */
  createThumbnail: (post: VimblyPost) => Promise<VimblyPost | undefined>;
  /**
   * Stores the unsaved post on the device, together with the server's version. Without arguments, deletes this backup.
   */
  backUp: (post?: VimblyPost, serverPost?: VimblyPost) => void;
}

/**
 * Saves the post that is open in the builder, one request at a time. Changes that the user or other people make during
 * a save aren't lost.
 */
export class PostSaver {
  readonly saveError = signal('');
  /** True if the server refused the post for good, for example because it was deleted. */
  isRefused = false;
  hasChange = false;

  private savesSinceThumbnail = 0;
  /** The post as the server has last returned it. */
  private serverPost: VimblyPost;
  private currentSave?: Promise<boolean>;
  private saveTimer?: ReturnType<typeof setTimeout>;
  private isShowingServerChanges = false;
  private isStopped = false;

  constructor(
    private readonly updater: PostUpdater,
    private readonly helpers: Helpers,
  ) {
    this.serverPost = updater.serverPost ?? postToSend(updater.value);
    this.hasChange = !!updater.serverPost;
  }

  /** Has to be called after each change. The change is saved sooner if the post is being generated. */
  scheduleSave(isGenerating = false): void {
    if (this.isShowingServerChanges) return;

    this.hasChange = true;
    this.helpers.backUp(this.updater.value, this.serverPost);
    const isNewPost = this.updater.value.vimblyPostId < 1;
    // A new post needs an id soon, so further changes don't delay its first save.
    if (isNewPost && this.saveTimer) return;

    clearTimeout(this.saveTimer);
    const delay = isNewPost || isGenerating ? FIRST_SAVE_DELAY_MS : SAVE_DELAY_MS;
    this.saveTimer = setTimeout(() => void this.saveOnce(), delay);
  }

  /** Saves the post, or waits for a save that is already running. Returns false if saving fails. */
  saveOnce(forceThumbnail = false): Promise<boolean> {
    this.currentSave ??= this.sendPost(forceThumbnail).finally(() => {
      this.currentSave = undefined;
    });
    return this.currentSave;
  }

  get isSaved(): boolean {
    return !this.hasChange && !this.currentSave;
  }

  /**
   * Saves until there are no changes left. Returns false if this fails. Before a post is generated, it is saved even
   * without changes, to get its id and other people's changes.
   */
  async saveAll({ isBeforeGenerating = false } = {}): Promise<boolean> {
    await this.currentSave;
    let mustSave = isBeforeGenerating || this.hasChange;
    while (mustSave) {
      const isSaved = await this.saveOnce(this.needsThumbnail);
      if (!isSaved) return false;
      mustSave = this.hasChange;
    }
    if (this.needsThumbnail) {
      void this.renderThumbnail();
    }
    return true;
  }

  private get needsThumbnail(): boolean {
    return this.savesSinceThumbnail > MAX_SAVES_BETWEEN_THUMBNAILS;
  }

  /** Updates the thumbnail, so that the user recognises the post in the list. */
  refreshThumbnail(): void {
    if (this.savesSinceThumbnail) {
      void this.renderThumbnail();
    }
  }

  /**
   * Stops saving. A request that is already running continues; if it fails, the changes stay on the device until the
   * post is opened again.
   */
  stop(): void {
    this.isStopped = true;
    clearTimeout(this.saveTimer);
  }

  private async sendPost(forceThumbnail: boolean): Promise<boolean> {
    clearTimeout(this.saveTimer);
    this.saveTimer = undefined;
    const post = this.updater.value;
    const hadChange = this.hasChange;
    this.hasChange = false;
    try {
      const { vimblyPost } = await this.helpers.posts.saveVimblyPost(post, this.serverPost);
      this.applySavedPost(postToSend(post), vimblyPost);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.handleSaveError(error);
      return false;
    }

    this.saveError.set('');
    if (!this.hasChange) {
      this.helpers.backUp();
    }
    if (hadChange) {
      this.savesSinceThumbnail++;
    }
    if (forceThumbnail || post.updateThumb || !this.serverPost.thumbnailFileName) {
      void this.renderThumbnail();
    }
    return true;
  }

  /** Remembers the error, and tries again later. */
  private handleSaveError(error: RequestError): void {
    this.hasChange = true;
    this.saveError.set(error.message);
    this.isRefused = error.reason === 'refused';
    if (!this.isStopped) {
      this.saveTimer = setTimeout(() => void this.saveOnce(), SAVE_DELAY_MS);
    }
  }

  private async renderThumbnail(): Promise<void> {
    this.savesSinceThumbnail = 0;
    const postWithThumbnail = await this.helpers.createThumbnail(this.updater.value);
    if (!postWithThumbnail) return;

    const { thumbnailFileName, directory } = postWithThumbnail;
    this.serverPost = { ...this.serverPost, thumbnailFileName, directory };
    this.showServerChanges({ ...this.updater.value, thumbnailFileName, directory });
  }

  /** Adds the id from the server and the changes of other people to the open post. */
  private applySavedPost(sentPost: VimblyPost, savedPost: VimblyPost): void {
    this.serverPost = savedPost;
    const currentPost = this.updater.value;
    const mergedPost = mergePosts(sentPost, currentPost, savedPost);
    // If `updateThumb` was set while the post was being saved, it is meant for the next save.
    const hasChangedSince = this.hasChange;
    const updateThumb = currentPost.updateThumb && hasChangedSince;
    this.showServerChanges({ ...mergedPost, updateThumb });
  }

  /** Shows the server's version of the post, without treating it as a change by the user. */
  showServerChanges(post: VimblyPost): void {
    this.isShowingServerChanges = true;
    this.updater.next(post);
    this.isShowingServerChanges = false;
  }
}
