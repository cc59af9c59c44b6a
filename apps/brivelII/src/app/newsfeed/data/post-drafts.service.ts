import { inject, Service } from '@angular/core';
import { ClubService } from '@app/session/data/club.service';
import { readDraft, storeDraft } from '@app/session/data/drafts';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { createEmptyPost } from './newsfeed-posts';

interface Draft {
  posterId: number;
  caption: string;
  /** The number of photos. They are only in the page's memory, so a reload loses them. */
  photos?: number;
}

/** A draft that belongs to an event or a post. Each club has one more draft, for a general post. */
type DraftKey = `event ${number}` | `comment ${number}`;

/** Keeps the drafts of posts and comments. */
@Service()
export class PostDraftsService {
  private readonly clubs = inject(ClubService);

  private readonly savedPost = this.clubs.createClubState<NewsfeedPost>();

  /** The person's draft of a post for the whole club. */
  getSavedPost(userAccountId: number): NewsfeedPost {
    const savedPost = this.savedPost.value;
    if (savedPost) return savedPost;

    const { caption } = findDraft(userAccountId, this.clubs.getCurrentClub().club);
    const post = this.emptyPost(userAccountId);
    const draftPost = { ...post, postItems: post.postItems.map((item) => ({ ...item, caption })) };
    this.savedPost.next(draftPost);
    return draftPost;
  }

  /** Saves the draft, or deletes it if there is no post. */
  setSavedPost(
    post?: NewsfeedPost,
    { club = this.clubs.getCurrentClub().club, photoCount = 0 }: { club?: string; photoCount?: number } = {},
  ): void {
    const isClubOpen = club === this.clubs.getCurrentClub().club;
    if (isClubOpen) {
      this.savedPost.next(post);
    }
    const caption = post?.postItems[0]?.caption ?? '';
    storePostDraft(club, { posterId: post?.posterId ?? 0, caption, photos: photoCount });
  }

  /** Creates a post without content, written by this person in the current club. */
  emptyPost(userAccountId: number): NewsfeedPost {
    const emptyItem = {
      caption: '',
      customPracticeId: -1,
      link: '',
      contentType: 'CustomPractice',
      contentId: -1,
    } as const;
    const { addressBookId } = this.clubs.getCurrentClub();
    return { ...createEmptyPost([emptyItem]), posterId: userAccountId, userAccountId, addressBookId };
  }

  /**
   * How many photos the draft contained. They aren't stored, so the person may have to add them again. Without a key,
   * it is the draft for the whole club.
   */
  draftPhotoCount(key: DraftKey | undefined, userAccountId: number): number {
    const draft = findDraft(userAccountId, key ?? this.clubs.getCurrentClub().club);
    return draft.photos ?? 0;
  }

  /** The text of the person's draft, which survives if the phone closes the page. */
  draftText(key: DraftKey, userAccountId: number): string {
    return findDraft(userAccountId, key).caption;
  }

  /** Saves a draft, or deletes it if it has neither text nor photos. */
  saveDraftText(key: DraftKey, userAccountId: number, text = '', photos = 0): void {
    storePostDraft(key, { posterId: userAccountId, caption: text, photos });
  }
}

/** The stored drafts. Each has a club's code or a `DraftKey` as its key. */
function readDrafts(): Partial<Record<string, Draft>> {
  return readDraft(draftStorageKeys.news) ?? {};
}

/** Finds the person's draft. */
export function findDraft(userAccountId: number, key: string): Draft {
  const draft = readDrafts()[key];
  return draft?.posterId === userAccountId ? draft : { posterId: userAccountId, caption: '' };
}

/** Stores a draft, or deletes it if it has neither text nor photos. */
function storePostDraft(key: string, draft: Draft): void {
  const isEmpty = !draft.caption && !draft.photos;
  storeDraft(draftStorageKeys.news, { ...readDrafts(), [key]: isEmpty ? undefined : draft });
}
