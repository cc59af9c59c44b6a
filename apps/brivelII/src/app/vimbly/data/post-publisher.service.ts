import { inject, Service } from '@angular/core';
import { RequestError } from '@app/session/data/websocket.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import type { ResourceTag } from '@common/wire/media';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { PostCollectionsService } from './post-collections.service';
import { type CollectionData, type PostUpload } from './post-upload';
import { getTagArray, type PickedTag, tagsForItem } from './resource-tags';

/** Saves a collection as a post of the club's newsfeed, and publishes it. */
@Service()
export class PostPublisherService {
  private readonly collections = inject(PostCollectionsService);
  private readonly clubMedia = inject(ClubMediaService);

  /** Publishes the post. If the server doesn't answer a step, this fails, and the next attempt continues from there. */
  async publish(collection: PostUpload): Promise<NewsfeedPost> {
    const post = await this.startNewsfeedPost(collection);
    await this.updateTags(collection, post);
    await this.updatePostItems(collection, post);
    return requireAnswer(await this.clubMedia.publishNewsfeed(post.newsfeedPostId));
  }

  /** Reuses the post of a previous attempt if its content is the same. Otherwise creates a new one. */
  private async startNewsfeedPost(collection: PostUpload): Promise<NewsfeedPost> {
    const { caption, tempPostItems } = collection.data;
    const mediaIds = tempPostItems.flatMap(({ clubMediaId }) => clubMediaId ?? []);
    const previousPost = collection.newsfeedPost;
    const isUnchanged =
      previousPost?.multiPostCaption === caption &&
      previousPost.postItems.map(({ clubMediaId }) => clubMediaId).join() === mediaIds.join();
    if (isUnchanged) return previousPost;

    const newPost = requireAnswer(await this.clubMedia.createNewsfeedPost(mediaIds, caption));
    // The previous attempt has already saved the tags of the library's items.
    const savedTags = (previousPost?.resourceTags ?? []).filter(
      ({ resourceType }) => resourceType === 'CLUB_MEDIA',
    );
    const post = { ...newPost, resourceTags: [...(newPost.resourceTags ?? []), ...savedTags] };
    this.collections.storeNewsfeedPost(collection, post);
    return post;
  }

  /** Saves the tags that the server doesn't have yet, and deletes those that the user has removed. */
  private async updateTags(collection: PostUpload, post: NewsfeedPost): Promise<void> {
    const tags = getTagsToSave(collection.data, post);
    const savedTagsByKey = new Map((post.resourceTags ?? []).map((tag) => [tagKeyOf(tag), tag]));
    const savedTags = [...savedTagsByKey.values()];
    const keysToSave = new Set(tags.map(tagKeyOf));
    const newTags = tags.filter((tag) => !savedTagsByKey.has(tagKeyOf(tag)));
    const removedTags = savedTags.filter((tag) => !keysToSave.has(tagKeyOf(tag)));

    const newSavedTags = newTags.length ? requireAnswer(await this.clubMedia.addMediaTags(newTags)) : [];
    if (removedTags.length) {
      await this.clubMedia.removeResourceTags(
        removedTags.flatMap(({ resourceTagId }) => resourceTagId ?? []),
      );
    }
    if (newSavedTags.length || removedTags.length) {
      const keptTags = savedTags.filter((tag) => !removedTags.includes(tag));
      this.collections.storeNewsfeedPost(collection, {
        ...post,
        resourceTags: [...keptTags, ...newSavedTags],
      });
    }
  }

  /** Saves the captions of the photos. */
  private async updatePostItems({ data, newsfeedPost }: PostUpload, post: NewsfeedPost): Promise<void> {
    // On a reused post, also save empty captions, because the previous attempt may have saved a text that the user
    // has deleted since.
    const mayHaveOldCaptions = newsfeedPost?.newsfeedPostId === post.newsfeedPostId;
    const itemsToSave = data.tempPostItems.filter(({ caption }) => caption.trim() || mayHaveOldCaptions);
    await Promise.all(
      itemsToSave.map(async ({ clubMediaId = 0, caption }) => {
        const postItem = post.postItems.find((item) => item.clubMediaId === clubMediaId);
        const postItemId = requireAnswer(postItem?.postItemId);
        requireAnswer(await this.clubMedia.updatePostItem(postItemId, caption.trim(), clubMediaId));
      }),
    );
  }
}

/** All tags of a post and its photos. */
function getTagsToSave({ tempPostItems, displayTags }: CollectionData, post: NewsfeedPost): ResourceTag[] {
  const tagsOfItems = tempPostItems.flatMap(({ clubMediaId, displayTags: itemTags }) => {
    const tagsInPost = itemTags.map((tag) => ({ ...tag, clubMediaId }));
    // Tag the library's item, too, so that it can be found by its tags even after the post is deleted.
    const tagsInLibrary = tagsForItem(itemTags, displayTags).map((tag) => ({
      ...tag,
      clubMediaId,
      fromVimbly: true,
    }));
    return [...tagsInPost, ...tagsInLibrary];
  });
  return getTagArray([...tagsOfItems, ...displayTags], post);
}

/** A key that is the same for a new tag and for its saved version. */
const tagKeyOf = ({ resourceId, resourceType, targetId, targetType }: PickedTag) =>
  [resourceType, resourceId, targetType, targetId].join();

/** Returns the server's answer, or fails if there is none. */
function requireAnswer<T>(answer: T | undefined): T {
  if (!answer) throw new RequestError('No answer');
  return answer;
}
