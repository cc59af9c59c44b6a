import {
  Component,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { WindowMessagesService } from '@app/platform/data/window-messages.service';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { withoutLeadingSlash } from '../data/site-links';
import { failureReasonKey } from '../render/loaded';
import { type ActivePartial, RenderPartialService } from '../render/render-partial.service';
import { RenderService } from '../render/render.service';

/** How long the scripts in the frame need to finish, in milliseconds. */
const SCRIPTS_SETTLE_MS = 500;
/** If the frame is still empty after this time, the page is rendered again. In milliseconds. */
const RETRY_DELAY_MS = 5000;

/** Marks a shared part that the frame has requested, but not received yet. */
const NOTHING_SENT_YET = '-';

/** A preview of a page of the club's website. Links open within the frame. */
@Component({
  selector: 'app-site-preview',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <div class="frame" [class.phone]="screenType() === 'phone'">
      <iframe
        #frame
        [src]="holder | safe: 'resourceUrl'"
        [title]="'website.preview.title' | translate"
      ></iframe>
      @if (failureReason(); as reason) {
        <div class="failed" role="alert">
          <p>{{ reason | translate }}</p>
          <ion-button fill="outline" (click)="renderPage(page())">{{
            'shared.tryAgain' | translate
          }}</ion-button>
        </div>
      }
    </div>
  `,
  styleUrl: './site-preview.component.css',
})
export class SitePreviewComponent {
  private readonly renderPartialService = inject(RenderPartialService);
  private readonly renderService = inject(RenderService);
  private readonly frame = viewChild.required<ElementRef<HTMLIFrameElement>>('frame');

  /** The address of the page. */
  readonly page = input.required<string>();
  /** Any value. When it changes, the page is rendered again. */
  readonly dt = input('');
  readonly screenType = input<'desktop' | 'phone'>('desktop');
  /** The CSS selector of a part to highlight and scroll to. */
  readonly highlightedSelector = input('');
  /** Emits the address when somebody follows a link to another page of the website. */
  readonly linkFollowed = output<string>();

  protected readonly holder = Environment.sitePreview;
  protected readonly failureReason = signal('');
  private readonly previewReady = signal(false);
  /** True until the frame shows something. */
  private noPreview = true;
  private visiblePage = '';
  /** The number of the latest request. The result of an earlier request is ignored. */
  private latestRequestId = 0;
  /** The shared parts that were already sent to the frame. */
  private readonly partialsSent = new Map<string, string>();

  constructor() {
    const frameOrigin = new URL(this.holder).origin;
    inject(WindowMessagesService)
      .textsFrom(frameOrigin, () => this.frame().nativeElement.contentWindow)
      .pipe(takeUntilDestroyed())
      .subscribe((text) => void this.receiveMessage(text));
    effect(() => {
      this.dt();
      const page = this.page();
      if (page && this.previewReady()) {
        void this.renderPage(page);
      }
    });
    effect(() => {
      const lit = this.highlightedSelector();
      if (this.previewReady()) {
        this.sendToFrame({ lit });
      }
    });
    this.renderPartialService.activePartials
      .pipe(takeUntilDestroyed())
      .subscribe((partials) => this.sendChangedPartials(partials));
    inject(DestroyRef).onDestroy(() => void this.renderService.render('', 'PREVIEW'));
  }

  /** Sends the shared parts that have changed since the frame received them. */
  private sendChangedPartials(partials: ActivePartial[]): void {
    for (const { path, htmlData } of partials) {
      const isKnownToFrame = this.partialsSent.has(path);
      if (isKnownToFrame && this.partialsSent.get(path) !== htmlData) {
        this.partialsSent.set(path, htmlData);
        this.sendToFrame({ part: { path, html: htmlData } });
      }
    }
  }

  private async receiveMessage(text: string): Promise<void> {
    if (text.includes('{"nav"')) {
      const { nav: address } = JSON.parse(text) as { nav: string };
      await this.followLink(address);
    } else if (text.includes('{"partial"')) {
      const { partial: path } = JSON.parse(text) as { partial: string };
      await this.renderRequestedPartial(path);
    } else if (text.includes('doneScripts')) {
      setTimeout(() => this.sendToFrame({ ready: 'ready' }), SCRIPTS_SETTLE_MS);
    } else if (text.includes('overlayHidden')) {
      this.noPreview = false;
    }
    if (text.includes('previewHolderReady')) {
      this.previewReady.set(true);
      setTimeout(() => this.renderAgainIfEmpty(), RETRY_DELAY_MS);
    }
  }

  /** Renders a part that the frame needs. `sendChangedPartials` sends it as soon as it is ready. */
  private async renderRequestedPartial(path: string): Promise<void> {
    this.partialsSent.set(path, NOTHING_SENT_YET);
    const failureReasons = await this.renderPartialService.renderPartials([path]);
    if (failureReasons.size) {
      const emptyPart = { path, html: '' };
      this.sendToFrame({ part: emptyPart });
    }
  }

  private renderAgainIfEmpty(): void {
    const isEmpty = this.noPreview && !this.failureReason();
    if (isEmpty && this.page()) {
      void this.renderPage(this.page());
    }
  }

  private async followLink(address: string): Promise<void> {
    // For example "?viewPage2", for the second page of a long list
    const [, listPage] = /viewPage(\d*)/.exec(address) ?? [];
    if (listPage !== undefined) {
      await this.renderPage(this.page(), Number(listPage));
      return;
    }

    const addressWithoutTag = address.replace(/^.*%>/, '');
    const [path = ''] = addressWithoutTag.split(/[?#]/);
    this.linkFollowed.emit(withoutLeadingSlash(decodeURI(path)) || '/');
  }

  protected async renderPage(page: string, pageOffset?: number): Promise<void> {
    this.noPreview = true;
    this.failureReason.set('');
    this.partialsSent.clear();
    // Cover the old page while a different one is rendered. The same page stays visible until its new version is ready.
    const isOtherPage = page !== this.visiblePage || pageOffset !== undefined;
    if (isOtherPage) {
      this.sendToFrame({ overlay: 'true' });
    }
    this.visiblePage = page;
    const requestId = ++this.latestRequestId;
    try {
      // Don't use `currentRenderTarget`, because it may contain the page of another open preview.
      const target = await this.renderService.render(page, 'PREVIEW', pageOffset);
      if (target && requestId === this.latestRequestId) {
        this.sendToFrame({ page: { html: target.htmlData } });
      }
    } catch (error) {
      console.warn('The page could not be drawn', error);
      if (requestId === this.latestRequestId) {
        this.failureReason.set(failureReasonKey(error));
      }
    }
  }

  private sendToFrame(message: object): void {
    const { contentWindow } = this.frame().nativeElement;
    contentWindow?.postMessage(JSON.stringify(message), new URL(this.holder).origin);
  }
}
