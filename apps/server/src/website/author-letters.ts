import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { PageLayout, SitePage } from '@common/wire/website';
import { areaState } from '../area-state';
import { runLater } from '../background';
import type { Session } from '../handlers';
import { type LetterTemplate, type RecipientDetails, recipientsOf, safeName, withoutLinks } from '../letters';
import type { Site } from './demo';

/** The editor saves a text again and again. The author gets one letter when nobody has changed it for this time. */
const EDITING_PAUSE_MS = 5 * MINUTE_MS;

interface AuthorLetter extends RecipientDetails {
  editor: string;
  title: string;
  /** Whether the article has named somebody else as its author before. */
  isNewAuthor: boolean;
}

const authorLetter: LetterTemplate<AuthorLetter> = {
  en: ({ name, club, editor, title, isNewAuthor, isForReader, children }) => {
    const author = isForReader ? 'you' : children.join();
    const news = isNewAuthor
      ? `${editor} has named ${author} as the author of “${title}” at ${club}.`
      : `${editor} has changed “${title}” at ${club}, which names ${author} as its author.`;
    const advice = `If you don’t agree with this, please tell ${editor} or the club’s administrators. They can change the text or remove the name.`;
    return {
      subject: `“${title}” is published in ${isForReader ? 'your' : `${author}’s`} name`,
      text: [`Hello ${name},`, news, advice].join('\n\n'),
    };
  },
  es: ({ name, club, editor, title, isNewAuthor, isForReader, children }) => {
    const signature = isForReader ? 'tu firma' : `la firma de ${children.join()}`;
    const news = isNewAuthor
      ? `${editor} ha publicado «${title}» en ${club} con ${signature}.`
      : `${editor} ha cambiado el texto de «${title}», publicado en ${club} con ${signature}.`;
    const advice = `Si no estás de acuerdo, díselo a ${editor} o a la administración del club. Pueden cambiar el texto o quitar el nombre.`;
    return {
      subject: `«${title}» lleva ${signature}`,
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
  { world, club, actingUserId: editorId }: Session,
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
    const editor = safeName(fullName(world.personIn(club, editorId) ?? {}));
    // The letter comes from the club, so it also reaches somebody who has blocked the editor.
    for (const reader of recipientsOf({ world, club, userId: 0 }, [authorId])) {
      if (reader.id !== editorId) {
        reader.send(authorLetter, { editor, title: withoutLinks(page.title), isNewAuthor });
      }
    }
  });
}
