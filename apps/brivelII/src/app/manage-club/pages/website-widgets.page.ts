/*
 * Lets a person enter a website domain, requests an embeddable fixtures widget for it over the
 * websocket, and shows the returned snippet for copying. The domain field starts from the club's
 * record until something is typed. The trimmed domain is both what the request sends and the key
 * under which the reply is kept, so the template shows a snippet only while the field matches the
 * domain it was requested for. Another button leads to the website pages inside the app.
 */
import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ManageService } from '@app/home/data/manage.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { Reply } from '@common/wire/wire';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';

/** Code that shows the club's fixtures on another website. Websites that are made with this app already show them. */
@Component({
  selector: 'app-website-widgets',
  imports: [ionic, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [backButton]="true"
        defaultHref="/app/manage"
        [title]="'clubTools.tools.widgets' | translate"
      />
    </ion-header>
    <ion-content>
      <section class="card">
        <h2>{{ 'clubTools.widgets.fixtures' | translate }}</h2>
        <p>{{ 'clubTools.widgets.deprecated' | translate }}</p>
        <ion-button size="small" (click)="openWebsite()">{{
          'clubTools.widgets.website' | translate
        }}</ion-button>
      </section>
      <section class="card">
        <p>{{ 'clubTools.widgets.about' | translate }}</p>
        <ion-input
          type="url"
          inputmode="url"
          labelPlacement="stacked"
          [placeholder]="'clubTools.widgets.sample' | translate"
          [label]="'clubTools.widgets.domain' | translate"
          [value]="websiteDomain()"
          (ionInput)="typedDomain.set($event.detail.value ?? '')"
        />
        <p class="trouble" role="alert">{{ loadSnippet.error() }}</p>
        @if (loadSnippet.running()) {
          <ion-spinner name="dots" />
        } @else if (!loadedSnippet()) {
          <ion-button fill="outline" (click)="loadSnippet.run()">{{
            'clubTools.widgets.get' | translate
          }}</ion-button>
        }
        @if (loadedSnippet(); as widget) {
          <h2>{{ 'clubTools.widgets.granted' | translate }}</h2>
          <p>
            {{ 'clubTools.widgets.add' | translate }}
            <b>{{ widget.origin || ('clubTools.widgets.yourSite' | translate) }}</b>
          </p>
          <pre>{{ widget.snippet }}</pre>
          <ion-button fill="outline" (click)="copySnippet(widget.snippet)">
            <ion-icon slot="start" name="copy-outline" />{{ 'clubTools.widgets.copy' | translate }}
          </ion-button>
          <p class="soft">{{ 'clubTools.widgets.resize' | translate }}</p>
          <pre>{{ sampleCss }}</pre>
        }
      </section>
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
    section {
      display: grid;
      gap: var(--space-3);
      justify-items: start;
    }
    ion-input,
    pre {
      inline-size: 100%;
    }
    pre {
      margin: 0;
      padding: var(--space-3);
      border-radius: var(--radius-control);
      background: var(--sunk);
      font-size: 13px;
      white-space: pre-wrap;
      overflow-wrap: anywhere;
    }
  `,
})
export class WebsiteWidgetsPage {
  private readonly account = inject(UserAccountService);
  private readonly clipboard = inject(ClipboardService);
  private readonly manage = inject(ManageService);
  private readonly navigation = inject(NavController);
  private readonly socket = inject(WebsocketService);

  /**
   * `requireSync` makes `toSignal` throw if `currentClub` doesn't emit at once on subscription. In
   * return, `club()` is never undefined because of a pending first value.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  /**
   * Undefined means that nothing has been typed yet, which differs from an empty text, left when
   * the person clears the field.
   */
  protected readonly typedDomain = signal<string | undefined>(undefined);
  /**
   * `??` skips only null and undefined. A cleared field ('') therefore stays empty instead of
   * jumping back to the club's stored domain, as it would with `||`.
   */
  protected readonly websiteDomain = computed(() => this.typedDomain() ?? this.club().websiteDomain ?? '');
  /** The code for each website that the person has typed, by its domain. */
  private readonly loadedSnippets = signal<ReadonlyMap<string, Reply<'websiteWidget'>>>(new Map());
  /**
   * The key is trimmed just as in `loadSnippet`, so ' abc ' finds the reply stored for 'abc'. Any
   * other edit misses, which hides the snippet and brings back the button that requests one.
   */
  protected readonly loadedSnippet = computed(() => this.loadedSnippets().get(this.websiteDomain().trim()));
  /**
   * This is text for the person to copy into their own site. It is printed in a `pre` and doesn't
   * style this page.
   */
  protected readonly sampleCss = `#day-cal {
  margin-left: -20px;
}
#day-cal iframe {
  min-width: 340px!important;
  min-height: 600px!important;
}`;

  protected readonly loadSnippet = new Task(async () => {
    // Read once before the wait, because the field stays editable during the request. The reply is
    // then stored under the domain it was requested for, even if the text has changed meanwhile.
    const websiteDomain = this.websiteDomain().trim();
    const snippet = await this.socket.request('websiteWidget', {
      widget: 'day-cal-brivel-widget',
      websiteDomain,
    });
    // A new map replaces the old one, so the signal notifies its readers and only the latest reply
    // is kept. If the request rejects, this step isn't reached and the earlier snippet remains.
    this.loadedSnippets.set(new Map([[websiteDomain, snippet]]));
  });

  /**
   * Ionic can keep a page alive in its stack, so this hook also runs on a return to the page, when
   * `ngOnInit` wouldn't.
   */
  ionViewWillEnter(): void {
    this.manage.setChildOpen('widgets');
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected copySnippet(snippet: string): Promise<void> {
    return this.clipboard.write({ string: snippet }, 'Widget');
  }

  protected async openWebsite(): Promise<void> {
    // The fallback to an empty object keeps the destructuring from throwing when the user has no
    // address. `isWebmaster` is then undefined, which leads to the club website page.
    const { isWebmaster } = this.account.getCurrentUser().address ?? {};
    await this.navigation.navigateForward(isWebmaster ? '/app/website' : '/app/club-website');
  }
}
