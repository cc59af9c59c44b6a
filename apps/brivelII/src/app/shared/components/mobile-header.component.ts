import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  inject,
  Injector,
  input,
  output,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { LoaderService } from '@app/platform/data/loader.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isStockImage, visibleCoverImage } from '@common/branding';
import { canSetUpClub } from '@common/rights';
import { wait } from '@common/wait';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { BadgesService } from '../data/badges.service';
import { ClubCrestComponent } from './club-crest.component';
import { ProfileMenuButtonComponent } from './profile-menu-button.component';

/** The page doesn't report when it is up to date, so the loading indicator is always shown for this time. */
const REFRESH_INDICATOR_MS = 1500;

/**
 * The header of a club's pages, with the cover image, logo and name of its branding. Child elements appear as buttons at the top.
 */
@Component({
  selector: 'app-mobile-header',
  imports: [ionic, ClubCrestComponent, ProfileMenuButtonComponent, TranslatePipe],
  templateUrl: './mobile-header.component.html',
  styleUrl: './mobile-header.component.css',
  host: { '[class.alone]': 'onlyCover()' },
})
export class MobileHeaderComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly injector = inject(Injector);
  private readonly loader = inject(LoaderService);
  /** Opens the editor of the club's branding. It is undefined if this build of the app has no such editor. */
  private readonly openBrandingEditor = actionOf(inject(AREA_SLOTS), 'appDesign');

  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input<CurrentUser>();
  readonly showRefresh = input(false);
  /** Hides all buttons, for the preview in the editor of the branding. */
  readonly previewOnly = input(false);
  /** Shows only the cover image. On wide screens, the bar at the top of the window already shows the logo and name. */
  readonly onlyCover = input(false);
  readonly doRefresh = output<true>();
  /**
   * The selected tab of the page below, if it has tabs: 0 for the dashboard, 1 for the notifications, 2 for the club.
   */
  readonly currentTabIndex = input<number>();
  readonly tabChange = output<number>();

  protected readonly notificationCount = toSignal(inject(BadgesService).newItemCount('notifications'), {
    initialValue: 0,
  });

  private readonly clubNameElement = viewChild<ElementRef<HTMLElement>>('name');

  protected readonly branding = computed(() => this.currentClub().branding ?? {});
  /** Whether the club still uses the default cover image. */
  private readonly bannerNeverChanged = computed(() => isStockImage(this.currentClub().bannerImage));
  protected readonly getCoverImage = computed(() => {
    const cover = visibleCoverImage(this.currentClub());
    return cover && `url(${JSON.stringify(toMediaUrl(cover))})`;
  });
  private readonly canEditBranding = computed(
    () =>
      !!this.openBrandingEditor &&
      !this.previewOnly() &&
      this.rights().clubAdmin &&
      canSetUpClub(this.currentUser() ?? {}),
  );
  protected readonly showCoverUpload = computed(
    () =>
      this.canEditBranding() &&
      !!this.currentClub().branding &&
      (this.branding().bannerImageVisible === undefined || this.bannerNeverChanged()),
  );
  protected readonly showLogoUpload = computed(
    () => this.canEditBranding() && this.branding().showLogo !== false && isStockImage(this.branding().logo),
  );

  constructor() {
    // Measure the name again when its size changes, because the page may be hidden at first or its font not loaded yet.
    afterRenderEffect((onCleanup) => {
      this.currentClub();
      const element = this.clubNameElement()?.nativeElement;
      if (!element) return;

      const sizes = new ResizeObserver(() => requestAnimationFrame(() => shrinkLongClubName(element)));
      sizes.observe(element);
      onCleanup(() => sizes.disconnect());
    });
  }

  protected notifications(): void {
    this.tabChange.emit(1);
  }

  protected home(): void {
    this.tabChange.emit(0);
  }

  protected async refresh(): Promise<void> {
    this.doRefresh.emit(true);
    const waitForRefresh = () => wait(REFRESH_INDICATOR_MS);
    await this.loader.withLoader(waitForRefresh, undefined, { message: 'home.sync.message' });
  }

  protected async editImages(section: 'cover' | 'logo'): Promise<void> {
    await this.openBrandingEditor?.(this.injector, { section });
  }
}

/** Uses smaller letters if the name needs more than two lines or has a word that doesn't fit on one line. */
function shrinkLongClubName(nameElement: HTMLElement): void {
  // Measure the name in its normal size, and without line breaks inside its words.
  nameElement.classList.remove('longName');
  nameElement.style.overflowWrap = 'normal';
  const lineHeight = parseFloat(getComputedStyle(nameElement).lineHeight);
  const needsThreeLines = nameElement.scrollHeight / lineHeight > 2.5;
  const hasTooLongWord = nameElement.scrollWidth > nameElement.clientWidth;

  nameElement.style.overflowWrap = '';
  nameElement.classList.toggle('longName', needsThreeLines || hasTooLongWord);
}
