import { Component, computed, effect, type ElementRef, inject, input, viewChild } from '@angular/core';
import { Environment } from '@common/environment';
import { drawTemplate, templates } from '@common/posts/templates';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import { RenderModificationsService } from '../data/render-modifications.service';
import { templateOf } from '../data/rendering.service';
import { showDrawing } from '../data/show-drawing';

/** How a post will look, before it is made. Who can't see it is told by what stands beside. */
@Component({
  selector: 'app-still-poster',
  template: `<div #poster class="poster" [class.reel]="post()?.format === 'Reel'"></div>`,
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
  private readonly modifications = inject(RenderModificationsService);

  /** An empty poster until it is known. */
  readonly post = input<VimblyPost>();
  readonly club = input.required<ClubRecord>();

  private readonly poster = viewChild.required<ElementRef<HTMLElement>>('poster');
  private readonly drawing = computed(() => {
    const post = this.post();
    const template =
      post &&
      templates.find(({ id }) => (Environment.renderService.templates[id] ?? id) === templateOf(post));
    if (!template) return undefined;
    return drawTemplate(template, this.modifications.build(post, this.club(), true), post.imageTimeoffset);
  });

  constructor() {
    effect(() => {
      const drawing = this.drawing();
      if (drawing) showDrawing(this.poster().nativeElement, drawing);
    });
  }
}
