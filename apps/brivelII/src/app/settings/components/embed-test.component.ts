/*
 * Requests the embed script named in the environment when the component is created, and renders
 * the quoted video link only once that load has succeeded. If the load fails, the error is logged
 * as a warning and the template stays empty.
 */
import { Component, inject, signal } from '@angular/core';
import { ScriptLoaderService } from '@app/platform/data/script-loader.service';
import { Environment } from '@common/environment';

/** Embeds a short video from another website, to test whether its script still works. */
@Component({
  selector: 'app-embed-test',
  template: `
    @if (loaded()) {
      <blockquote [attr.cite]="video">
        <a [href]="video" target="_blank" rel="noopener">{{ video }}</a>
      </blockquote>
    }
  `,
  styles: `
    blockquote {
      min-inline-size: 325px;
      max-inline-size: 605px;
      margin: 0;
    }
  `,
})
export class EmbedTestComponent {
  protected readonly video = Environment.embedTest.video;
  protected readonly loaded = signal(false);

  constructor() {
    inject(ScriptLoaderService)
      .loadScript(Environment.embedTest.script, 'embed-test')
      .then(
        () => this.loaded.set(true),
        (error: unknown) => console.warn(error),
      );
  }
}
