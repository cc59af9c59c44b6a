import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { PageLayout, SitePage } from '@common/wire/website';
import { areaState } from '../area-state';
import { runLater } from '../background';
import { createNewsCollector } from '../collected-news';
import type { Session } from '../handlers';
import {
  type LetterTemplate,
  LocaleFormatter,
  type RecipientDetails,
  recipientsOf,
  safeName,
  withoutLinks,
} from '../letters';
import type { Site } from './demo';

/** The editor saves a text again and again. The author gets one letter when nobody has changed it for this time. */
const EDITING_PAUSE_MS = 5 * MINUTE_MS;

interface AuthorLetter extends RecipientDetails {
  editor: string;
  /** The titles of the articles, in quotation marks. */
  titles: string;
  /** Whether the articles have named somebody else as their author before. */
  isNewAuthor: boolean;
}

const authorLetter: LetterTemplate<AuthorLetter> = {
  en: ({ name, club, editor, titles, isNewAuthor, isForReader, children }) => {
    const author = isForReader ? 'you' : children.join();
    const inTheirName = `in ${isForReader ? 'your' : `${author}’s`} name`;
    const news = isNewAuthor
      ? `${editor} has named ${author} as the author of ${titles} at ${club}.`
      : `${editor} has changed the text of ${titles}, published at ${club} ${inTheirName}.`;
    const advice = `If you don’t agree with this, please tell ${editor} or the club’s administrators. They can change the text or remove the name.`;
    return {
      subject: isNewAuthor
        ? `${club}: Published ${inTheirName}`
        : `${club}: ${editor} has changed what is published ${inTheirName}`,
      text: [`Hello ${name},`, news, advice].join('\n\n'),
    };
  },
  es: ({ name, club, editor, titles, isNewAuthor, isForReader, children }) => {
    const signature = isForReader ? 'tu firma' : `la firma de ${children.join()}`;
    const news = isNewAuthor
      ? `${editor} ha publicado ${titles} en ${club} con ${signature}.`
      : `${editor} ha cambiado el texto de ${titles}, publicado en ${club} con ${signature}.`;
    const advice = `Si no estás de acuerdo, díselo a ${editor} o a la administración del club. Pueden cambiar el texto o quitar el nombre.`;
    return {
      subject: isNewAuthor
        ? `${club}: Publicado con ${signature}`
        : `${club}: ${editor} ha hecho cambios en lo publicado con ${signature}`,
      text: [`Hola, ${name}:`, news, advice].join('\n\n'),
    };
  },
};

/** What an article says, and in whose name. */
interface ArticleVersion {
  /** 0 if the article names no author. */
  authorId: number;
  content: string;
}

interface WatchedArticle {
  /** The last version that the author has saved or was told about. */
  knownVersion: ArticleVersion;
  letterTimer?: NodeJS.Timeout;
}

const watchedArticlesOf = areaState(() => new Map<string, WatchedArticle>());

const collectTitles = createNewsCollector<string>();

export function readArticleVersion(site: Site, page: SitePage | undefined): ArticleVersion {
  // Other pages don’t show who has written them.
  if (page?.template !== 'News article') return { authorId: 0, content: '' };

  const { title, description, data } = page;
  const layout = JSON.parse(site.files.get(`${data.srcUrl}.json`) ?? '{}') as Partial<PageLayout>;
  // The blocks also contain which of them the editor has selected.
  const texts = layout.subPages?.map(({ blocks }) => blocks.map(({ blockData }) => blockData));
  return {
    authorId: Number(layout.authorId || page.authorId || 0),
    content: JSON.stringify([title, description, texts]),
  };
}

/**
 * Call this after somebody has saved an article. If it wasn’t its author, the author and a child’s guardians get a letter
 * as soon as the article is live. Otherwise, a webmaster could publish anything in somebody else’s name.
 */
export function tellAuthorLater(
  { world, club, clubRecord, actingUserId: editorId }: Session,
  site: Site,
  { sitesPageId }: SitePage,
  previousVersion: ArticleVersion,
): void {
  const watchedArticles = watchedArticlesOf(world);
  const key = `${club} ${sitesPageId}`;
  const article = watchedArticles.get(key) ?? { knownVersion: previousVersion };
  watchedArticles.set(key, article);
  clearTimeout(article.letterTimer);

  const savedVersion = readArticleVersion(site, site.pages.get(sitesPageId));
  if (savedVersion.authorId === editorId) {
    article.knownVersion = savedVersion;
    return;
  }

  article.letterTimer = runLater(EDITING_PAUSE_MS, () => {
    const page = site.pages.get(sitesPageId);
    const isLive = !!page && !page.data.isDraft && (page.deleted ?? -1) < 1;
    if (!isLive) return;

    const { knownVersion } = article;
    const { authorId, content } = readArticleVersion(site, page);
    const isNewAuthor = authorId !== knownVersion.authorId;
    const hasChanged = isNewAuthor || content !== knownVersion.content;
    if (!authorId || !hasChanged) return;

    article.knownVersion = { authorId, content };
    // A webmaster may correct all reports of a coach in one evening.
    const letterKey = `${club} ${authorId} ${editorId} ${isNewAuthor}`;
    collectTitles(world, letterKey, [withoutLinks(page.title)], (titles) => {
      const editor = safeName(fullName(world.personIn(club, editorId) ?? {}));
      const values = { editor, titles: quoteTitles(titles, clubRecord), isNewAuthor };
      // The letter comes from the club, so it also reaches somebody who has blocked the editor.
      for (const reader of recipientsOf({ world, club, userId: 0 }, [authorId])) {
        if (reader.id !== editorId) {
          reader.send(authorLetter, values);
        }
      }
    });
  });
}

function quoteTitles(titles: readonly string[], clubRecord: Session['clubRecord']): string {
  const formatter = LocaleFormatter.of(clubRecord);
  const quote = (title: string) => (formatter.language === 'es' ? `«${title}»` : `“${title}”`);
  return formatter.list([...new Set(titles)].map(quote));
}
