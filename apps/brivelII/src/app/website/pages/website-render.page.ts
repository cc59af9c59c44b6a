import { Component, inject, signal } from '@angular/core';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { renderOrder, type RenderOrder } from '@app/session/data/render-order';
import { UserAccountService } from '@app/session/data/user-account.service';
import { filter, firstValueFrom, timeout } from 'rxjs';
import { failureReasonKey } from '../render/loaded';
import { RenderPartialService } from '../render/render-partial.service';
import { RenderService } from '../render/render.service';

const SIGN_IN_TIMEOUT_MS = 20_000;
/** The id for a page that isn't about an event. */
const NO_EVENT_ID = 0;
/**
 * The modules for articles and information pages, which are published most often. Each of them also needs the latest
 * news.
 */
const commonModules = [
  () => import('@app/session/data/guest-sign-in.service'),
  () => import('../render/components/diy-content.component'),
  () => import('../render/components/latest-news.component'),
];

/**
 * Renders pages or shared parts of the website. The sites server opens this page in an automated browser. For everybody
 * else, it does nothing.
 */
@Component({
  selector: 'app-website-render',
  template: `<p [attr.data-render]="renderState()">{{ failureReason() }}</p>`,
})
export class WebsiteRenderPage {
  private readonly account = inject(UserAccountService);
  private readonly publishing = inject(EventPublishService);
  private readonly renderPartialService = inject(RenderPartialService);
  private readonly renderService = inject(RenderService);

  protected readonly renderState = signal<'waiting' | 'done' | 'failed'>('waiting');
  protected readonly failureReason = signal('');

  constructor() {
    // Load the most common modules in advance, while the sites server hasn't said yet which pages to render.
    void Promise.all(commonModules.map((load) => load())).catch(() => undefined);
    void firstValueFrom(renderOrder.pipe(filter((order) => !!order))).then((order) =>
      this.carryOutOrder(order),
    );
  }

  private async carryOutOrder(order: RenderOrder): Promise<void> {
    try {
      await this.signIn(order);
      if (order.partials.length) {
        await this.renderPartialService.renderPublishPartials(order.partials);
      } else {
        this.renderService.noPartials = order.noPartials;
        await this.renderService.render(order.page, 'RENDER');
      }
      this.renderState.set('done');
    } catch (error) {
      console.warn('Nothing is published', error);
      this.failureReason.set(failureReasonKey(error));
      this.renderState.set('failed');
    }
  }

  private async signIn({ club, run, userAccountId }: RenderOrder): Promise<void> {
    await this.publishing.initPuppet(userAccountId, run, club, NO_EVENT_ID, 'site');
    // If a person is signed in, stop here, so that a link can't make them publish anything.
    if (!this.account.isAutomatedBrowser) throw new Error('Websites are published from the page builder');

    const signedIn = this.account.isAuthenticated.pipe(filter(Boolean), timeout(SIGN_IN_TIMEOUT_MS));
    await firstValueFrom(signedIn);
    const isRightClub = this.account.clubService.getCurrentClub().club === club;
    if (!isRightClub) throw new Error('The club is missing');
  }
}
