/*
 * Builds a player address from a video's id and its platform, and shows it in a lazily loaded 16:9
 * frame. The address is computed, so a new `video` input replaces the player, and an empty address
 * removes the frame.
 */
import { Component, computed, input } from '@angular/core';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Environment } from '@common/environment';

/** Embeds a video from another website, such as a video platform. */
@Component({
  selector: 'app-film',
  imports: [SafePipe],
  template: `
    @if (playerUrl(); as address) {
      <iframe
        [src]="address | safe: 'resourceUrl'"
        [title]="label()"
        loading="lazy"
        allow="fullscreen"
      ></iframe>
    }
  `,
  styles: `
    iframe {
      display: block;
      inline-size: 100%;
      aspect-ratio: 16 / 9;
      border: 0;
      border-radius: var(--radius-control);
      background: black;
    }
  `,
})
export class FilmComponent {
  readonly video = input.required<{ id: string; player: 'vimeo' | 'youtube' }>();
  readonly label = input('');

  protected readonly playerUrl = computed(() => {
    const { id, player } = this.video();
    // Encoding keeps the id within one path segment: `a/b?c` becomes `a%2Fb%3Fc`.
    if (player === 'youtube') return `${Environment.youtubePlayer}/${encodeURIComponent(id)}`;

    const isVimeoId = /^\d+$/.test(id);
    return isVimeoId ? `${Environment.vimeoPlayer}/${id}` : '';
  });
}
