import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import { BehaviorSubject, combineLatest, type Observable } from 'rxjs';
import { FeedPostsService } from './feed-posts.service';

/** The author of a post. The signed-in person's own posts have a `CurrentUser` until the address book has loaded. */
export type Author = Contact | CurrentUser;

/** Finds the authors of the posts in the feed. */
@Service()
export class PostAuthorsService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly feedPosts = inject(FeedPostsService);

  private readonly authorsById = new BehaviorSubject<ReadonlyMap<number, Author>>(new Map());
  /** The authors of the posts, by their ids. */
  readonly userMap: Observable<ReadonlyMap<number, Author>> = this.authorsById;

  constructor() {
    if (this.feedPosts.isDisabled) return;

    combineLatest([
      this.feedPosts.viewNewsfeed,
      this.addressBook.viewAddressBook,
      this.account.currentUser,
    ]).subscribe(([{ feedPosts }]) => this.makeUserArray(feedPosts));
  }

  /** Adds the authors of these posts to `userMap`. */
  private makeUserArray(posts: NewsfeedPost[]): void {
    const previousAuthors = this.authorsById.value;
    const authors = new Map(previousAuthors);
    for (const { userAccountId } of posts) {
      const author = this.findAuthor(userAccountId);
      if (author) {
        authors.set(userAccountId, author);
      }
    }
    const hasChanged = [...authors].some(([id, author]) => previousAuthors.get(id) !== author);
    if (hasChanged) {
      this.authorsById.next(authors);
    }
  }

  private findAuthor(userAccountId: number): Author | undefined {
    if (userAccountId <= 0) return undefined;

    const user = this.account.getCurrentUser();
    const ownRecord = userAccountId === user.userAccountId ? user : undefined;
    return this.addressBook.getContactSync(userAccountId) ?? ownRecord;
  }
}
