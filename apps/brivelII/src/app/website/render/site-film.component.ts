import { Component, computed, input } from '@angular/core';
import { parseVideoFileName } from '../data/site-video';
import { SiteWordPipe } from './site-word.pipe';

/**
 * The preview picture of a video with a play button. The website's script plays the video on the page. Without the
 * script, a click opens the video's own page.
 */
@Component({
  selector: 'app-site-film',
  imports: [SiteWordPipe],
  template: `
    @if (film(); as film) {
      <a
        class="video-mark"
        [attr.href]="film.page"
        [attr.data-film]="film.player + '_' + film.id"
        target="_blank"
        rel="noopener"
        [attr.aria-label]="'Play the video' | siteWord"
      ></a>
    }
  `,
})
export class SiteFilmComponent {
  readonly fileName = input.required<string>();
  protected readonly film = computed(() => {
    const { id, player } = parseVideoFileName(this.fileName());
    const isValidId = /^[\w-]+$/.test(id);
    if (!isValidId) return undefined;

    const page = player === 'youtube' ? `https://www.youtube.com/watch?v=${id}` : `https://vimeo.com/${id}`;
    return { id, player, page };
  });
}
