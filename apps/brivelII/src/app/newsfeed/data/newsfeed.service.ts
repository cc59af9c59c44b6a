import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';
import type { NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { ModalController } from '@ionic/angular/modal-controller';
import { NewsfeedSync } from './newsfeed-sync';

export type { Author, FeedView } from './newsfeed-sync';

/** The newsfeed of the current club, and what members do in it. */
@Injectable({ providedIn: 'root' })
export class NewsfeedService extends NewsfeedSync {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalController);
  private readonly sheets = inject(ActionSheetController);
  private readonly toasts = inject(ToastService);

  /** To a post, or to one of its items. Nothing when it could not be recorded. */
  async recordReaction(
    newsfeedPostId: number,
    reactionTypeId: number,
    postItemId?: number,
  ): Promise<UserReaction | undefined> {
    try {
      const { userReaction } = await this.wss.request('reactToPost', {
        newsfeedPostId,
        reactionTypeId,
        postItemId: postItemId || -1,
        commentId: -1,
      });
      await this.mergeNew([], { reactions: [userReaction], older: true });
      return userReaction;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      return undefined;
    }
  }

  /** False when the server refused, which the person was told. */
  async deletePost(newsfeedPostId: number): Promise<'success' | false> {
    try {
      const { newsfeedPost } = await this.wss.request('deleteNewsfeedPost', { newsfeedPostId });
      await this.mergeNew([newsfeedPost], { older: true });
      return 'success';
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      void this.toasts.presentToastWithOptions(error.message);
      return false;
    }
  }

  async deletePostMessage({ newsfeedPostId }: NewsfeedPost): Promise<void> {
    const alert = await this.alerts.create({
      header: 'home.newsfeed.deleteAreYouSure',
      buttons: [
        { text: 'home.newsfeed.deleteNo', role: 'cancel' },
        { text: 'home.newsfeed.deleteYes', role: 'delete' },
      ],
    });
    await alert.present();
    if ((await alert.onDidDismiss()).role !== 'delete') return;
    const done = await this.loader.withLoader(() => this.deletePost(newsfeedPostId));
    if (done) await (await this.modals.getTop())?.dismiss();
  }

  /** What a member may do about a post. */
  async cardOptions(post: NewsfeedPost, currentUserId: number, isAdmin: boolean): Promise<void> {
    const isOwn = post.userAccountId === currentUserId;
    const text = (key: string) => this.language.text(`home.newsfeed.${key}`);
    const sheet = await this.sheets.create({
      header: text('postOptions'),
      buttons: [
        ...(isOwn ? [] : [{ text: text('blockUser'), role: 'destructive', data: 'block' }]),
        ...(isOwn || isAdmin ? [{ text: text('deletePost'), role: 'destructive', data: 'delete' }] : []),
        { text: this.language.text('Cancel'), role: 'cancel' },
      ],
    });
    await sheet.present();
    const { data } = await sheet.onDidDismiss<string>();
    if (data === 'block') await this.blockUser(post);
    if (data === 'delete') await this.deletePostMessage(post);
  }

  /** The author's posts are hidden from then on. */
  async blockUser({ userAccountId }: NewsfeedPost): Promise<void> {
    await this.book.blockUser(userAccountId);
  }
}
