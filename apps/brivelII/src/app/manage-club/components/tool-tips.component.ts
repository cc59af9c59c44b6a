import {
  afterRenderEffect,
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { type ToolName } from '@app/home/data/club-tools';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { DragScrollDirective } from '@app/shared/directives/drag-scroll.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Loadable } from '@common/loadable';
import type { ClubSeason } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { tipsFor } from '../data/tool-tips';

/** Suggestions for administrators, as a row of cards. */
@Component({
  selector: 'app-tool-tips',
  imports: [ionic, DateTimePipe, DragScrollDirective, TranslatePipe],
  templateUrl: './tool-tips.component.html',
  styleUrl: './tool-tips.component.css',
})
export class ToolTipsComponent {
  private readonly sheets = inject(SheetsService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** The tools that the person can use. */
  readonly tools = input.required<ReadonlySet<ToolName>>();
  readonly currentSeason = input<Loadable<ClubSeason | null>>();
  readonly goTo = output<ToolName>();

  protected readonly tips = computed(() => tipsFor(this.tools()));
  protected readonly currentTipsIndex = signal(0);
  protected readonly currentTip = computed(() => this.tips()[this.currentTipsIndex()] ?? this.tips()[0]);
  /** Whether the current tip is the first one, about the season. */
  protected readonly isSeason = computed(() => this.currentTip()?.name === 'season');

  private readonly slider = viewChild<ElementRef<HTMLElement>>('slider');
  protected readonly atStart = signal(true);
  protected readonly atEnd = signal(false);

  constructor() {
    // If all cards fit on the screen, disable the buttons for scrolling.
    afterRenderEffect(() => {
      this.currentTip();
      this.currentSeason();
      this.checkIfNavDisabled();
    });
  }

  /** Finds out whether the row of cards can be scrolled any further, for the buttons on both sides. */
  protected checkIfNavDisabled(): void {
    const { scrollLeft, clientWidth, scrollWidth } = this.slider()?.nativeElement ?? document.body;
    // Some browsers are a pixel off at the end.
    const tolerance = 2;
    this.atStart.set(scrollLeft < tolerance);
    this.atEnd.set(scrollLeft + clientWidth > scrollWidth - tolerance);
  }

  protected scrollByCards(count: 1 | -1): void {
    const slider = this.slider()?.nativeElement;
    if (!slider) return;
    const cardWidth = slider.scrollWidth / slider.children.length;
    slider.scrollBy({ left: count * cardWidth, behavior: 'smooth' });
  }

  protected async chooseTip(): Promise<void> {
    const options = this.tips().map(({ name }, index) => ({
      label: `clubTools.tips.${name}.heading`,
      value: index,
      icon: index === this.currentTipsIndex() ? 'checkmark' : undefined,
    }));
    const chosenIndex = await this.sheets.choose('clubTools.tips.title', options);
    if (chosenIndex === undefined) return;

    this.currentTipsIndex.set(chosenIndex);
    this.slider()?.nativeElement.scrollTo({ left: 0 });
  }

  protected openTutorial(feature: string): void {
    void this.tutorials.openTutorial(feature, '');
  }
}
