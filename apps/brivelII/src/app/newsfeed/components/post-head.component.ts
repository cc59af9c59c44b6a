/*
 * Renders the top row of a post: an avatar, a name with the time, and a slot for content that the
 * parent puts inside. The post decides the avatar: `brivelPost` comes first, then `socialUser`,
 * and otherwise the member in `userFromMap` is shown. The computed values below feed the template,
 * which replaces an empty name with a translated text and leaves out the time if `posted` isn't
 * above 0.
 */
import { Component, computed, input } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName } from '@common/members';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';
import type { Author } from '../data/post-authors.service';

/** Shows who posted something, and when. The post's menu goes inside this element. */
@Component({
  selector: 'app-post-head',
  imports: [ionic, DateTimePipe, TranslatePipe, UserImageComponent],
  template: `
    @if (cardData().brivelPost) {
      <span class="avatar"><ion-icon name="sparkles-outline" /></span>
    } @else if (cardData().socialUser; as account) {
      <span class="avatar">
        <img [src]="picture()" alt="" />
        <span class="mark"><ion-icon [name]="platform()" /></span>
      </span>
    } @else {
      <app-user-image [contact]="userFromMap()" aria-hidden="true" />
    }
    <div>
      <b class="clip">{{
        name() || ('home.newsfeed.' + (cardData().brivelPost ? 'intro' : 'aMember') | translate)
      }}</b>
      @if (cardData().posted > 0 && !cardData().brivelPost) {
        <time
          >{{ cardData().posted | dateTime: 'dayDivider' }},
          {{ cardData().posted | dateTime: 'toFormat' : 'H:mm' }}</time
        >
      }
    </div>
    <ng-content />
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: auto 1fr auto;
      align-items: center;
      gap: var(--space-3);
    }
    div {
      min-inline-size: 0;
    }
    b {
      font: var(--text-name);
    }
    time {
      color: var(--ink-soft);
      font: var(--text-small);
    }
    .mark {
      --answer: var(--ink-soft);
    }
  `,
})
export class PostHeadComponent {
  readonly cardData = input.required<NewsfeedPost>();
  readonly userFromMap = input<Author>();

  /**
   * The template reads this only if there is a `socialUser`, so the empty text mainly keeps the
   * type a plain string.
   */
  protected readonly picture = computed(() => toMediaUrl(this.cardData().socialUser?.profileImageURL ?? ''));
  /**
   * The order of the checks matters: a post with both flags gets the Facebook logo, and a post
   * with neither gets the Instagram one.
   */
  protected readonly platform = computed(() => {
    const { isFBFeed, isTweet } = this.cardData();
    if (isFBFeed) return 'logo-facebook';
    return isTweet ? 'logo-twitter' : 'logo-instagram';
  });
  protected readonly name = computed(() => {
    const { socialUser } = this.cardData();
    const { firstName = '', lastName = '' } = this.userFromMap() ?? {};
    // `??` passes over only a missing name. If a social account has an empty name, it stays empty
    // here, and the template shows its translated text instead of the member's name.
    return socialUser?.name ?? fullName({ firstName, lastName });
  });
}
