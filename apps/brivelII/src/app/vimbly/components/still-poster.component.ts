/*
 * Draws a still picture from either a post with its club, or a template id with ready
 * modifications. The computed `drawing` picks the source and builds the picture, and an effect
 * puts it into the poster element.
 */
import { Component, computed, effect, type ElementRef, inject, input, viewChild } from '@angular/core';

import { drawTemplate, type Modifications, templates } from '@common/posts/templates';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import { findOwnTemplate } from '../data/preview-player';
import { RenderModificationsService } from '../data/render-modifications.service';
import { templateIdOf } from '../data/rendering.service';
import { showDrawing } from '../data/show-drawing';

/** A still preview of a post. It is hidden from screen readers, because the text beside it says the same. */
@Component({
  selector: 'app-still-poster',
  template: `<div #poster class="poster" [class.reel]="isReel()"></div>`,
  styleUrl: '../posts-parts.css',
  styles: `
    :host {
      display: block;
    }
    .poster {
      overflow: hidden;
    }
    .poster ::ng-deep svg {
      display: block;
      inline-size: 100%;
      block-size: 100%;
    }
  `,
  host: { 'aria-hidden': 'true' },
})
export class StillPosterComponent {
  private readonly renderer = inject(RenderModificationsService);

  /** The poster is empty while the post is undefined. */
  readonly post = input<VimblyPost>();
  readonly club = input<ClubRecord>();
  /** A template and its modifications, which can be given in place of a post. */
  readonly template = input<string>();
  readonly modifications = input<Modifications>();

  /**
   * Either source can make the poster a reel: the format of the given template or that of the
   * post.
   */
  protected readonly isReel = computed(() => {
    const template = templates.find(({ id }) => id === this.template());
    return template?.format === 'Reel' || this.post()?.format === 'Reel';
  });
  private readonly poster = viewChild.required<ElementRef<HTMLElement>>('poster');
  private readonly drawing = computed(() => {
    const post = this.post();
    const club = this.club();
    // A post takes precedence over the `template` input.
    const templateId = post ? templateIdOf(post) : this.template();
    const template = findOwnTemplate(templateId);
    // Without a matching template there is nothing to draw.
    if (!template) return undefined;

    // A post needs its club before its modifications can be built. Until both are there, the
    // `modifications` input is used, and if that is missing too, there is no drawing.
    const modifications =
      post && club
        ? this.renderer.buildModifications(post, club, { forPreview: true })
        : this.modifications();
    return modifications && drawTemplate(template, modifications, post?.imageTimeoffset);
  });

  constructor() {
    // Runs again when `drawing` yields a new value, so a changed post, club or template is
    // redrawn.
    effect(() => {
      const drawing = this.drawing();
      if (drawing) {
        showDrawing(this.poster().nativeElement, drawing);
      }
    });
  }
}
