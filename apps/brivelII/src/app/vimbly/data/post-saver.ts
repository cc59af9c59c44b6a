import { signal } from '@angular/core';
import { RequestError } from '@app/session/data/websocket.service';
import { mergePosts, postToSend } from '@common/posts/merge-posts';
import type { VimblyPost } from '@common/wire/vimbly';
import type { PostUpdater } from './sections';
import type { VimblyPostsService } from './vimbly-posts.service';

/** A new post gets its id soon; later changes wait until the person pauses. */
const SOON = 1000;
const PAUSE = 30_000;
/** After so many saves the thumbnail is old. */
const FRESH = 2;

interface Helpers {
  posts: Pick<VimblyPostsService, 'saveVimblyPost'>;
  /** Has the thumbnail of a saved post made, and answers with its new name. */
  thumbnail: (post: VimblyPost) => Promise<VimblyPost | undefined>;
  /** Keeps what isn't saved yet on the device, with the post as the server has it; nothing when all is saved. */
  backUp: (post?: VimblyPost, base?: VimblyPost) => void;
}

/**
 * Saves the post that is open in the builder. What is typed while a save is on its way stays, and so does what somebody
 * else changed. One save runs at a time.
 */
export class PostSaver {
  /** Why the last save failed. */
  readonly problem = signal('');
  /** The server won't take it later, either: somebody may have deleted the post. */
  isRefused = false;
  hasChange = false;

  private savesSinceThumb = 0;
  /** The post as the server has it. */
  private base: VimblyPost;
  private running?: Promise<boolean>;
  private timer?: ReturnType<typeof setTimeout>;
  private isAdopting = false;
  private isStopped = false;

  constructor(
    private readonly updater: PostUpdater,
    private readonly helpers: Helpers,
  ) {
    this.base = updater.base ?? postToSend(updater.value);
    this.hasChange = !!updater.base;
  }

  /** Call it at each publication of the post. While something is made of it, the server has to know soon. */
  debounceChange(isMade = false): void {
    if (this.isAdopting) return;

    this.hasChange = true;
    this.helpers.backUp(this.updater.value, this.base);
    const isNew = this.updater.value.vimblyPostId < 1;
    if (isNew && this.timer) return;

    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.doSave(), isNew || isMade ? SOON : PAUSE);
  }

  /** Answers false when the server could not be told. */
  doSave(forceThumbnail = false): Promise<boolean> {
    this.running ??= this.save(forceThumbnail).finally(() => (this.running = undefined));
    return this.running;
  }

  get isSaved(): boolean {
    return !this.hasChange && !this.running;
  }

  /** Saves until nothing is left. What is made of a post needs its id, and shows also what was changed elsewhere. */
  async saveAll(isMade = false): Promise<boolean> {
    await this.running;
    for (let isAsked = isMade; this.hasChange || isAsked; isAsked = false) {
      if (!(await this.doSave(this.savesSinceThumb > FRESH))) return false;
    }
    if (this.savesSinceThumb > FRESH) {
      void this.renderThumbnail();
    }
    return true;
  }

  /** Who had something made finds it again by how it looks now. */
  refreshThumbnail(): void {
    if (this.savesSinceThumb) {
      void this.renderThumbnail();
    }
  }

  /** What is on its way still arrives. What fails then waits on the device until the post is opened again. */
  stop(): void {
    this.isStopped = true;
    clearTimeout(this.timer);
  }

  private async save(forceThumbnail: boolean): Promise<boolean> {
    clearTimeout(this.timer);
    this.timer = undefined;
    const post = this.updater.value;
    const isChanged = this.hasChange;
    this.hasChange = false;
    try {
      const { vimblyPost } = await this.helpers.posts.saveVimblyPost(post, this.base);
      this.adopt(postToSend(post), vimblyPost);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      this.hasChange = true;
      this.problem.set(error.message);
      this.isRefused = error.reason === 'refused';
      if (!this.isStopped) {
        this.timer = setTimeout(() => void this.doSave(), PAUSE);
      }
      return false;
    }
    this.problem.set('');
    if (!this.hasChange) {
      this.helpers.backUp();
    }
    if (isChanged) {
      this.savesSinceThumb++;
    }
    if (forceThumbnail || post.updateThumb || !this.base.thumbnailFileName) {
      void this.renderThumbnail();
    }
    return true;
  }

  private async renderThumbnail(): Promise<void> {
    this.savesSinceThumb = 0;
    const made = await this.helpers.thumbnail(this.updater.value);
    if (!made) return;

    const { thumbnailFileName, directory } = made;
    this.base = { ...this.base, thumbnailFileName, directory };
    this.publish({ ...this.updater.value, thumbnailFileName, directory });
  }

  /** Takes over the id, and what others changed. */
  private adopt(sent: VimblyPost, saved: VimblyPost): void {
    this.base = saved;
    const open = this.updater.value;
    const merged = mergePosts(sent, open, saved);
    // Set anew while the save was on its way, it stands for the next one.
    this.publish({ ...merged, updateThumb: open.updateThumb && this.hasChange });
  }

  /** Shows what the server says about the post. It is no change that the person made. */
  publish(post: VimblyPost): void {
    this.isAdopting = true;
    this.updater.next(post);
    this.isAdopting = false;
  }
}
