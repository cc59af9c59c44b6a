import { inject, Service } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { unsentPostsFolder } from '@app/session/data/written-here';
import type { NewsfeedPost } from '@common/wire/newsfeed';

/** This file is written last. If it exists, all photos of the post are stored, too. */
const POST_FILE_NAME = 'post.json';

export interface UnsentPost {
  /** Identifies the request, so that the server creates the post only once. */
  uuid: string;
  club: string;
  post: NewsfeedPost;
  photos: File[];
}

/** The content of `post.json`. The photos are in files of their own. */
interface StoredPost extends Omit<UnsentPost, 'uuid' | 'photos'> {
  files: { name: string; type: string }[];
}

/** Sends a post again. The result is "done" if the post needn't be sent any more. */
type SendPost = (post: UnsentPost) => Promise<'done' | 'failed'>;

/** Stores posts on the device while their photos are uploading, because phones may close the page in the meantime. */
@Service()
export class UnsentPostsService {
  private readonly files = inject(DeviceFilesService);
  /** Posts that this window is sending. A lock keeps other windows from sending them, too. */
  private readonly postsBeingSent = new Map<string, { storing: Promise<void>; releaseLock: () => void }>();

  /** Stores a post on the device. Other windows don't send it until `remove()` is called. */
  store(post: UnsentPost): void {
    const storing = this.writeFiles(post);
    const releaseLock = holdLock(post.uuid);
    this.postsBeingSent.set(post.uuid, { storing, releaseLock });
  }

  /** Deletes the stored copy, once the post has arrived or its author has seen that it failed. */
  async remove(uuid: string): Promise<void> {
    const postBeingSent = this.postsBeingSent.get(uuid);
    await postBeingSent?.storing;
    await this.files.remove('data', `${unsentPostsFolder}/${uuid}`).catch(() => undefined);
    postBeingSent?.releaseLock();
    this.postsBeingSent.delete(uuid);
  }

  /** Sends posts that were left by an earlier start of the app, or by a window that has been closed. */
  async resumeAll(sendPost: SendPost): Promise<void> {
    const folders = await this.files.list('data', unsentPostsFolder).catch(() => []);
    const leftPosts = folders.filter(({ name: uuid }) => !this.postsBeingSent.has(uuid));
    await Promise.all(leftPosts.map(({ name: uuid }) => this.resumeWithLock(uuid, sendPost)));
  }

  private async resumeWithLock(uuid: string, sendPost: SendPost): Promise<void> {
    const resume = () => this.resume(uuid, sendPost);
    if (navigator.locks) {
      await navigator.locks.request(uuid, resume);
    } else {
      await resume();
    }
  }

  private async resume(uuid: string, sendPost: SendPost): Promise<void> {
    const post = await this.readFiles(uuid).catch(() => undefined);
    const result = post ? await sendPost(post) : 'done';
    if (result === 'failed') {
      // The draft of the post still needs the photos. They are deleted at the next start.
      await this.files.remove('data', `${unsentPostsFolder}/${uuid}/${POST_FILE_NAME}`);
    } else {
      await this.remove(uuid);
    }
  }

  private async writeFiles({ uuid, club, post, photos }: UnsentPost): Promise<void> {
    const folder = `${unsentPostsFolder}/${uuid}`;
    const files = photos.map(({ name, type }) => ({ name, type }));
    const storedPost: StoredPost = { club, post, files };
    try {
      for (const [index, photo] of photos.entries()) {
        await this.files.write('data', `${folder}/${index}`, photo);
      }
      await this.files.write('data', `${folder}/${POST_FILE_NAME}`, new Blob([JSON.stringify(storedPost)]));
    } catch (error) {
      console.warn('The photos of a post are not kept', error);
    }
  }

  /** Returns undefined if the post or one of its photos is missing. */
  private async readFiles(uuid: string): Promise<UnsentPost | undefined> {
    const folder = `${unsentPostsFolder}/${uuid}`;
    const postFile = await this.files.read('data', `${folder}/${POST_FILE_NAME}`);
    const json = await postFile?.text();
    if (!json) return undefined;

    const { club, post, files } = JSON.parse(json) as StoredPost;
    const photos = await Promise.all(
      files.map(async ({ name, type }, index) => {
        const content = await this.files.read('data', `${folder}/${index}`);
        return content && new File([content], name, { type });
      }),
    );
    const isComplete = photos.every((photo) => photo !== undefined);
    return isComplete ? { uuid, club, post, photos } : undefined;
  }
}

/** Keeps other windows from getting the lock with this name, until the returned function is called. */
function holdLock(name: string): () => void {
  let release: (() => void) | undefined;
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  void navigator.locks?.request(name, () => released);
  return () => release?.();
}
