import { Component, inject, signal } from '@angular/core';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { renderOrder, type RenderOrder } from '@app/session/data/render-order';
import { UserAccountService } from '@app/session/data/user-account.service';
import { filter, firstValueFrom, timeout } from 'rxjs';
import { reasonOf } from '../render/loaded';
import { RenderPartialService } from '../render/render-partial.service';
import { RenderService } from '../render/render.service';

/** How long the server may take to let it in. */
const SIGNS_IN = 20_000;
/** Articles and pages of text are published most, and each brings the latest news. */
const needed = [
  () => import('@app/session/data/guest-sign-in.service'),
  () => import('../render/components/diy-content.component'),
  () => import('../render/components/latest-news.component'),
];

/**
 * Here the sites server has a page or some parts of the site drawn, in a browser that nobody sees. Whoever else opens
 * the address finds nothing, and nothing happens.
 */
@Component({
  selector: 'app-website-render',
  template: `<p [attr.data-render]="state()">{{ reason() }}</p>`,
})
export class WebsiteRenderPage {
  private readonly account = inject(UserAccountService);
  private readonly publishing = inject(EventPublishService);
  private readonly renderPartialService = inject(RenderPartialService);
  private readonly renderService = inject(RenderService);

  protected readonly state = signal<'waiting' | 'done' | 'failed'>('waiting');
  protected readonly reason = signal('');

  constructor() {
    // The order may come any moment: what most of them need is fetched before.
    void Promise.all(needed.map((load) => load())).catch(() => undefined);
    void firstValueFrom(renderOrder.pipe(filter((order) => !!order))).then((order) => this.follow(order));
  }

  private async follow(order: RenderOrder): Promise<void> {
    try {
      await this.signIn(order);
      if (order.partials.length) {
        await this.renderPartialService.renderPublishPartials(order.partials);
      } else {
        this.renderService.noPartials = order.noPartials;
        await this.renderService.render(order.page, 'RENDER');
      }
      this.state.set('done');
    } catch (error) {
      console.warn('Nothing is published', error);
      this.reason.set(reasonOf(error));
      this.state.set('failed');
    }
  }

  private async signIn({ club, run, userAccountId }: RenderOrder): Promise<void> {
    await this.publishing.initPuppet(userAccountId, run, club, 0, 'site');
    // Somebody who is signed in here stays so, and publishes nothing by a link.
    if (!this.account.isAutomatedBrowser) throw new Error('Websites are published from the page builder');
    await firstValueFrom(this.account.isAuthenticated.pipe(filter(Boolean), timeout(SIGNS_IN)));
    if (this.account.clubService.getCurrentClub().club !== club) throw new Error('The club is missing');
  }
}
