import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { SitesPagesService } from '@app/website/data/sites-pages.service';
import type { PageLayout, SitePage } from '@common/wire/website';
import { BehaviorSubject, firstValueFrom } from 'rxjs';
import { FeaturesService } from './features.service';

export interface DemoTab {
  tabName: string;
  /** The guides of this tab, which are pages on Brivel's website. */
  subHeaders: { title: string; url: string }[];
}

export interface ActiveDemoTab {
  /** The name of the tab, or "Welcome" for the first page. */
  mainTab: string;
  /** The title of the guide that is open. Empty on the tab's first page. */
  subTab: string;
  subHeaders: DemoTab['subHeaders'];
}

export interface Guide {
  reportPage: SitePage;
  templateData: PageLayout;
}

const welcomeTab: ActiveDemoTab = { mainTab: 'Welcome', subTab: '', subHeaders: [] };

/** Controls the demos, a tour of the app's main features for administrators. */
@Service()
export class OnboardingDemoService {
  private readonly features = inject(FeaturesService);
  private readonly language = inject(LanguageService);
  private readonly pages = inject(SitesPagesService);

  readonly tabs: DemoTab[] = [
    { tabName: 'Communication', subHeaders: [] },
    {
      tabName: 'Payments',
      subHeaders: [
        { title: 'Set up payment accounts', url: 'collectingPaymentswithPaymentAccounts' },
        { title: 'Creating products', url: 'products' },
        { title: 'Assigning products', url: 'collectMatchFees' },
        { title: 'Using the Payment Center', url: 'paymentsCenter' },
      ],
    },
    { tabName: 'Availability', subHeaders: [] },
    { tabName: 'Websites', subHeaders: [] },
    { tabName: 'Fundraising', subHeaders: [] },
  ];
  readonly activeTabSubject = new BehaviorSubject(welcomeTab);

  setActiveTab(mainTab: string, subTab: string): void {
    const subHeaders = this.tabs.find(({ tabName }) => tabName === mainTab)?.subHeaders ?? [];
    this.activeTabSubject.next({ mainTab, subTab, subHeaders });
  }

  clear(): void {
    this.activeTabSubject.next(welcomeTab);
  }

  /** Adds the tab "Preview", in which authors can check a guide. They name the guide in the URL: `?page=products`. */
  addPreview(): void {
    if (!this.tabs.some(({ tabName }) => tabName === 'Preview')) {
      this.tabs.push({ tabName: 'Preview', subHeaders: [] });
    }
  }

  async loadPage(url: string): Promise<SitePage | undefined> {
    const isEnglish = this.language.current() === 'en';
    const pages = isEnglish ? await this.loadEnglishPages() : await this.loadTranslatedPages();
    return pages ? pages.find((page) => page.url === url) : undefined;
  }

  private loadEnglishPages(): Promise<SitePage[] | false | undefined> {
    return this.pages.loadBrivelPages();
  }

  /** Loads the list of help pages in the person's language. */
  private async loadTranslatedPages(): Promise<SitePage[]> {
    await this.features.load();
    return firstValueFrom(this.features.getInfoPages());
  }

  /** Returns the open guide, or undefined if it doesn't exist or can't be loaded. */
  async getPage(activeTab: ActiveDemoTab): Promise<Guide | undefined> {
    const url = this.guideUrl(activeTab);
    const reportPage = url ? await this.loadPage(url) : undefined;
    if (!reportPage) return undefined;

    const templateData = await this.features.getLayout(reportPage).catch(() => undefined);
    return templateData ? { reportPage, templateData } : undefined;
  }

  private guideUrl({ mainTab, subTab }: ActiveDemoTab): string | null | undefined {
    if (mainTab === 'Preview') return new URLSearchParams(location.search).get('page');

    const guides = this.tabs.find(({ tabName }) => tabName === mainTab)?.subHeaders;
    return guides?.find(({ title }) => title === subTab)?.url;
  }
}
