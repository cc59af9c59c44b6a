import { booleanAttribute, Component, computed, inject, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { of, switchMap } from 'rxjs';
import { UserActionService } from '../data/user-action.service';
import { FeatureBadgesComponent } from './feature-badges.component';

export interface DocsCardTab {
  key: string;
  heading: string;
}

/** A help page about a feature, on Brivel's own club website. */
export interface HelpPage {
  url: string;
  bannerImageUrl?: string;
}

const defaultTabKeys = ['overview', 'video', 'faq'];
const MAX_TABS = 3;
const POPUP_WINDOW_FEATURES =
  'menubar=no,location=no,resizable=yes,scrollbars=yes,status=no,width=360,height=560';

/**
 * Presents a feature of the app with a picture, a short description and links to learn more. Child elements appear above
 * the heading.
 */
@Component({
  selector: 'app-docs-card',
  imports: [ionic, FeatureBadgesComponent, TranslatePipe],
  templateUrl: './docs-card.component.html',
  styleUrl: './docs-card.component.css',
  host: { class: 'card', '[class.clickable]': 'clickable()', '[class.done]': 'hasAction()' },
})
export class DocsCardComponent {
  private readonly browser = inject(SafariViewControllerService);
  private readonly userActions = inject(UserActionService);
  private readonly language = inject(LanguageService);

  readonly heading = input('');
  readonly desc = input('');
  readonly img = input('');
  /** The address of a background image. The picture covers a part of this image. */
  readonly imgOffsetBg = input('');
  /** With "thumbnail__photo", the picture fills the upper part of the card. */
  readonly overlay = input('');
  readonly thumb = input<string>();
  readonly page = input<HelpPage>();
  /** The name of an Ionicon, which the caller has to register. */
  readonly icon = input('');
  /** The key of the feature. The address of its help page ends with this key. */
  readonly key = input('');
  /** Makes the card a button. Listen to the card's `click` event. */
  readonly clickable = input(false, { transform: booleanAttribute });
  readonly desktopOnly = input(false);
  /** The card shows the badges "updated", "new" and "beta" until these times. */
  readonly updated = input(0);
  readonly new = input(0);
  readonly beta = input(0);
  /** The buttons below the text. "default" stands for an overview, videos, and questions with their answers. */
  readonly tabs = input<DocsCardTab[] | 'default'>([]);
  /** The name of a user action. When the person has performed this action, the card is marked as done. */
  readonly action = input<string>();
  /** Emits the index of the tab that was clicked. */
  readonly tabClicked = output<number>();

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly picture = computed(() => {
    const image = this.img();
    const background = this.imgOffsetBg();
    const banner = this.page()?.bannerImageUrl;
    if (image && background) return { kind: 'offset', source: image, background };
    if (image && this.overlay() === 'thumbnail__photo') return { kind: 'photo', source: image };
    if (banner) return { kind: 'banner', source: banner };

    const thumbnail = this.thumb();
    if (thumbnail) return { kind: 'thumb', source: thumbnail };

    const hasImage = !!image && image !== 'null';
    const hasOtherContent = !!this.page() || !!background || !!this.overlay();
    return hasImage && !hasOtherContent ? { kind: 'plain', source: image } : undefined;
  });
  protected readonly visibleTabs = computed(() => {
    const tabs = this.tabs();
    if (tabs !== 'default') return tabs.slice(0, MAX_TABS);
    return defaultTabKeys.map((key) => ({ key, heading: this.language.text(`featureCard.tabs.${key}`) }));
  });
  protected readonly hasAction = toSignal(
    toObservable(this.action).pipe(
      switchMap((name) => (name ? this.userActions.hasAction(name) : of(false))),
    ),
  );

  protected tab(event: Event, index: number): void {
    event.stopPropagation();
    this.tabClicked.emit(index);
  }

  /** Opens the feature's help page in a small window. */
  protected async newWindow(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    const page = this.page();
    const helpPageUrl = page
      ? `${Environment.clubSitesHost}/brivel/${page.url}`
      : `${Environment.webHost}/features/${encodeURIComponent(this.key())}`;
    await this.browser.openPopup(helpPageUrl, 'BRIVEL Features Pop-out', POPUP_WINDOW_FEATURES);
  }
}
