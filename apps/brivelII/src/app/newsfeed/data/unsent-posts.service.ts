import { inject, Injectable } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { unsentPostsFolder as folder } from '@app/session/data/written-here';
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

interface StoredPost extends Omit<UnsentPost, 'uuid' | 'photos'> {
  files: { name: string; type: string }[];
}

/** Stores posts on the device while their photos are uploading, because phones may close the page in the meantime. */
@Injectable({ providedIn: 'root' })
export class UnsentPostsService {
  private readonly files = inject(DeviceFilesService);
  /** Posts that this window is sending. A lock keeps other windows from sending them, too. */
  private readonly postsBeingSent = new Map<string, { written: Promise<void>; letGo: () => void }>();

  store(post: UnsentPost): void {
    const gone = new Promise<void>((letGo) => {
      this.postsBeingSent.set(post.uuid, { written: this.writeFiles(post), letGo });
    });
    void navigator.locks?.request(post.uuid, () => gone);
  }

  /** Deletes the stored copy, once the post has arrived or its author has seen that it failed. */
  async remove(uuid: string): Promise<void> {
    const own = this.postsBeingSent.get(uuid);
    await own?.written;
    await this.files.remove('data', `${folder}/${uuid}`).catch(() => undefined);
    own?.letGo();
    this.postsBeingSent.delete(uuid);
  }

  /**
   * Sends posts that were left by an earlier start of the app, or by a window that has been closed. If a post fails
   * again, its photos stay on the device until the next start, because its draft still needs them.
   */
  async resumeAll(sendPost: (post: UnsentPost) => Promise<boolean>): Promise<void> {
    const found = await this.files.list('data', folder).catch(() => []);
    const others = found.filter(({ name }) => !this.postsBeingSent.has(name));
    await Promise.all(
      others.map(async ({ name: uuid }) => {
        const take = async () => {
          const post = await this.readFiles(uuid).catch(() => undefined);
          if (!post || (await sendPost(post))) {
            await this.remove(uuid);
          } else {
            await this.files.remove('data', `${folder}/${uuid}/${POST_FILE_NAME}`);
          }
        };
        await (navigator.locks ? navigator.locks.request(uuid, take) : take());
      }),
    );
  }

  private async writeFiles({ uuid, club, post, photos }: UnsentPost): Promise<void> {
    const files = photos.map(({ name, type }) => ({ name, type }));
    const kept: StoredPost = { club, post, files };
    try {
      for (const [at, photo] of photos.entries()) {
        await this.files.write('data', `${folder}/${uuid}/${at}`, photo);
      }
      await this.files.write('data', `${folder}/${uuid}/${POST_FILE_NAME}`, new Blob([JSON.stringify(kept)]));
    } catch (error) {
      console.warn('The photos of a post are not kept', error);
    }
  }

  private async readFiles(uuid: string): Promise<UnsentPost | undefined> {
    const text = await (await this.files.read('data', `${folder}/${uuid}/${POST_FILE_NAME}`))?.text();
    if (!text) return undefined;
    const { club, post, files } = JSON.parse(text) as StoredPost;
    const photos = await Promise.all(
      files.map(async ({ name, type }, at) => {
        const content = await this.files.read('data', `${folder}/${uuid}/${at}`);
        return content && new File([content], name, { type });
      }),
    );
    return photos.every((photo) => photo !== undefined) ? { uuid, club, post, photos } : undefined;
  }
}
