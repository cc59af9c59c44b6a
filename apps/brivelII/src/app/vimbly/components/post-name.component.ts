/*
 * Shows a post's title as HTML, or the translated post type with a subtitle if there is no title.
 * Both texts are computed from the `post` input through `VimblyPostsService`, so they follow the
 * input when the parent passes another post.
 */
import { Component, computed, inject, input } from '@angular/core';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyPostsService } from '../data/vimbly-posts.service';

/** The name of the player, team or match that a post is about, or else the type of the post. */
@Component({
  selector: 'app-post-name',
  imports: [SafePipe, TranslatePipe],
  template: `
    @if (title(); as title) {
      <span [innerHTML]="title | safe: 'html'"></span>
    } @else {
      <strong>{{ 'Vimbly.builder.title.' + post().type | translate }}</strong> {{ subtitle() }}
    }
  `,
  styles: `
    :host {
      display: block;
      overflow-wrap: anywhere;
      color: var(--ink-soft);
      font: var(--text-small);
    }
    :host ::ng-deep strong {
      display: block;
      overflow: inherit;
      text-overflow: inherit;
      color: var(--ink);
      font: var(--text-name);
    }
  `,
})
export class PostNameComponent {
  private readonly posts = inject(VimblyPostsService);

  readonly post = input.required<VimblyPost>();

  /**
   * Trimming turns a title of nothing but spaces into an empty text. That is falsy, so the
   * template falls back to the type and subtitle.
   */
  protected readonly title = computed(() => this.posts.buildTitle(this.post(), true).trim());
  protected readonly subtitle = computed(() => this.posts.getSubtitle(this.post()));
}
