import { Component, input } from '@angular/core';
import { include } from './template-tags';

/** What all pages share: the menu above the page's own sections, the sponsors and the foot below them. */
@Component({
  selector: 'app-site-frame',
  template: `
    <div class="page-loader"></div>
    {{ menu }}
    <div class="page {{ look() }}">
      <div role="main">
        {{ header() }}
        <ng-content />
      </div>
      {{ sponsors }} {{ footer }}
    </div>
    {{ contactForm }}
  `,
})
export class SiteFrameComponent {
  /** Another part on top, or none. */
  readonly header = input(include('header'));
  /** A class by which a style sheet knows this page from others of its kind. */
  readonly look = input('');
  protected readonly menu = include('menu');
  protected readonly sponsors = include('sponsors');
  protected readonly footer = include('footer');
  protected readonly contactForm = include('contact-form-pop');
}
