import { signal } from '@angular/core';
import { RequestError } from '@app/session/data/websocket.service';
import { mergePosts, postToSend } from '@common/posts/merge-posts';
import type { VimblyPost } from '@common/wire/vimbly';
import type { PostUpdater } from './sections';
import type { VimblyPostsService } from './vimbly-posts.service';

/** How long to wait before saving, in milliseconds. A new post is saved soon to get its id. */
const FIRST_SAVE_DELAY_MS = 1000;
const SAVE_DELAY_MS = 30_000;
/** The thumbnail is updated after more saves than this. */
const MAX_SAVES_BETWEEN_THUMBNAILS = 2;

interface Helpers {
  posts: Pick<VimblyPostsService, 'saveVimblyPost'>;
  /** Creates the thumbnail of a saved post, and returns the post with its new file name. */
  thumbnail: (post: VimblyPost) => Promise<VimblyPost | undefined>;
  /**
   * Stores unsaved changes on the device, together with the server's version of the post. Without arguments, it deletes
   * them.
   */
  backUp: (post?: VimblyPost, base?: VimblyPost) => void;
}

/**
 * Saves the post that is open in the builder, one request at a time. It keeps what the person types during a save, and
 * what other people have changed.
 */
export class PostSaver {
  /** The reason why the last save failed. */
  readonly saveError = signal('');
  /** True if the server refused the post for good, for example because it was deleted. */
  isRefused = false;
  hasChange = false;

  private savesSinceThumb = 0;
  /** The server's version of the post. */
  private serverPost: VimblyPost;
  private currentSave?: Promise<boolean>;
  private saveTimer?: ReturnType<typeof setTimeout>;
  private isShowingServerChanges = false;
  private isStopped = false;

  constructor(
    private readonly updater: PostUpdater,
    private readonly helpers: Helpers,
  ) {
    this.serverPost = updater.base ?? postToSend(updater.value);
    this.hasChange = !!updater.base;
  }

  /** Has to be called after each change. The change is saved sooner if the post is being generated. */
  debounceChange(isMade = false): void {
    if (this.isShowingServerChanges) return;

    this.hasChange = true;
    this.helpers.backUp(this.updater.value, this.serverPost);
    const isNew = this.updater.value.vimblyPostId < 1;
    if (isNew && this.saveTimer) return;

    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(
      () => void this.doSave(),
      isNew || isMade ? FIRST_SAVE_DELAY_MS : SAVE_DELAY_MS,
    );
  }

  /** Saves the post. Returns false if the server couldn't be reached. */
  doSave(forceThumbnail = false): Promise<boolean> {
    this.currentSave ??= this.save(forceThumbnail).finally(() => (this.currentSave = undefined));
    return this.currentSave;
  }

  get isSaved(): boolean {
    return !this.hasChange && !this.currentSave;
  }

  /**
   * Repeats until everything is saved. Before a post is generated, this also gets its id and other people's changes.
   */
  async saveAll(isMade = false): Promise<boolean> {
    await this.currentSave;
    for (let isAsked = isMade; this.hasChange || isAsked; isAsked = false) {
      if (!(await this.doSave(this.savesSinceThumb > MAX_SAVES_BETWEEN_THUMBNAILS))) return false;
    }
    if (this.savesSinceThumb > MAX_SAVES_BETWEEN_THUMBNAILS) {
      void this.renderThumbnail();
    }
    return true;
  }

  /** Updates the thumbnail, so that the person recognises the post in the list. */
  refreshThumbnail(): void {
    if (this.savesSinceThumb) {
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

  private async save(forceThumbnail: boolean): Promise<boolean> {
    clearTimeout(this.saveTimer);
    this.saveTimer = undefined;
    const post = this.updater.value;
    const isChanged = this.hasChange;
    this.hasChange = false;
    try {
      const { vimblyPost } = await this.helpers.posts.saveVimblyPost(post, this.serverPost);
      this.applySavedPost(postToSend(post), vimblyPost);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.hasChange = true;
      this.saveError.set(error.message);
      this.isRefused = error.reason === 'refused';
      if (!this.isStopped) {
        this.saveTimer = setTimeout(() => void this.doSave(), SAVE_DELAY_MS);
      }
      return false;
    }
    this.saveError.set('');
    if (!this.hasChange) {
      this.helpers.backUp();
    }
    if (isChanged) {
      this.savesSinceThumb++;
    }
    if (forceThumbnail || post.updateThumb || !this.serverPost.thumbnailFileName) {
      void this.renderThumbnail();
    }
    return true;
  }

  private async renderThumbnail(): Promise<void> {
    this.savesSinceThumb = 0;
    const made = await this.helpers.thumbnail(this.updater.value);
    if (!made) return;

    const { thumbnailFileName, directory } = made;
    this.serverPost = { ...this.serverPost, thumbnailFileName, directory };
    this.showServerChanges({ ...this.updater.value, thumbnailFileName, directory });
  }

  /** Takes over the post's id and other people's changes. */
  private applySavedPost(sent: VimblyPost, saved: VimblyPost): void {
    this.serverPost = saved;
    const open = this.updater.value;
    const merged = mergePosts(sent, open, saved);
    // If this was set during the save, it is meant for the next one.
    this.showServerChanges({ ...merged, updateThumb: open.updateThumb && this.hasChange });
  }

  /** Shows the server's version of the post, without treating it as a change by the person. */
  showServerChanges(post: VimblyPost): void {
    this.isShowingServerChanges = true;
    this.updater.next(post);
    this.isShowingServerChanges = false;
  }
}
