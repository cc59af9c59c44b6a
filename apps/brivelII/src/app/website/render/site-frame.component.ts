import { Component, input } from '@angular/core';
import { include } from './template-tags';

/** The frame of every page: the menu at the top, and the sponsors and the footer at the bottom. */
@Component({
  selector: 'app-site-frame',
  template: `
    <div class="page-loader"></div>
    {{ menu }}
    <div class="page {{ pageClass() }}">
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
  /** The header. The home page and the page with live games have headers of their own. */
  readonly header = input(include('header'));
  /** An additional CSS class for this page. */
  readonly pageClass = input('');
  protected readonly menu = include('menu');
  protected readonly sponsors = include('sponsors');
  protected readonly footer = include('footer');
  protected readonly contactForm = include('contact-form-pop');
}
