import { escapeMarkup } from '@app/platform/data/markup';
import { toMediaUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { siteColours } from '@common/site-pages';
import type { ClubRecord } from '@common/wire/session';
import type { SiteSettings } from '@common/wire/website';
import { publicPageUrl } from '../data/site-links';
import { templateTag } from './template-tags';

/** The folder with the style sheet and scripts of all published pages. */
const ASSETS_URL = `${Environment.webHost}/bweb/21/qSitesDev`;
export const siteStylesheetUrl = `${ASSETS_URL}/main.css`;

/** A script that only some pages need. */
export const siteScriptTag = (name: string) =>
  `<script type="module" src="${ASSETS_URL}/${name}.js"></script>`;

/** The beginning of every page, up to its title. */
export function documentStart(
  { sitesData }: ClubRecord,
  { newsCardsLongHeadings, makeAccessible }: SiteSettings,
  menuOrientation: string,
  language: string,
): string {
  const keyList = sitesData?.setup?.recaptchaList?.toLowerCase().replace(/[^\w-]/g, '') || 'default';
  const longTitlesClass = newsCardsLongHeadings ? 'nc-longTitles' : '';
  const accessibleClass = makeAccessible ? ' makeAccessible' : '';
  const classes = `menu-${menuOrientation} key-${keyList} doc-root ${longTitlesClass}${accessibleClass}`;
  return [
    '<!DOCTYPE html>',
    `<html lang="${language}" class="${classes}">`,
    '<head>',
    '<meta http-equiv="Content-Type" content="text/html; charset=utf-8" />',
    '<meta http-equiv="X-UA-Compatible" content="IE=edge">',
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    '',
  ].join('\n');
}

/** The script for Google Analytics, if the club uses it. */
export function analyticsScript({ googleAnalyticsId, googleAnalyticsUA }: SiteSettings): string {
  const id = googleAnalyticsId || googleAnalyticsUA || '';
  const isValidId = /^[\w-]+$/.test(id);
  if (!isValidId) return '';

  const isUniversalAnalytics = !googleAnalyticsId;
  const tagName = isUniversalAnalytics ? 'Google Analytics' : '27/6 Google Analytics';
  const denyCookies = "gtag('consent','default',{'ad_storage': 'denied','analytics_storage': 'denied'});";
  return [
    ` <!-- Global site tag (gtag.js) - ${tagName} -->`,
    `<script async src="https://www.googletagmanager.com/gtag/js?id=${id}"></script>`,
    '<script>window.dataLayer = window.dataLayer || [];function gtag(){dataLayer.push(arguments);}' +
      `${isUniversalAnalytics ? denyCookies : ''}gtag('js', new Date());gtag('config', '${id}');</script>`,
    '',
  ].join('\n');
}

/**
 * The end of the head element, with the picture for link previews: `linkPictureUrl`, or else a screenshot of the page.
 * The texts "!path" and "--replace--image--path--" are replaced with the addresses of the page and of the screenshot
 * later.
 */
export function headEnd(club: ClubRecord, { favicon }: SiteSettings, linkPictureUrl = ''): string {
  const { first: themeColour, rule: colourRule } = siteColours(club);
  const icon = favicon || club.groupIcon || club.branding.logo;
  const siteUrl = escapeMarkup(publicPageUrl(club, '/'));
  const picture = linkPictureUrl
    ? escapeMarkup(toMediaUrl(linkPictureUrl))
    : `${siteUrl}--replace--image--path--`;
  return [
    '',
    ...(themeColour ? [`<meta name="theme-color" content="${themeColour}">`] : []),
    '<meta property="og:type" content="website">',
    `<meta property="og:url" content="${siteUrl}!path">`,
    `<meta property="og:image" content="${picture}">`,
    '<meta name="twitter:card" content="summary_large_image">',
    // The website's script plays videos only from the addresses in these tags.
    `<meta name="youtube-player" content="${Environment.youtubePlayer}">`,
    `<meta name="vimeo-player" content="${Environment.vimeoPlayer}">`,
    ...(icon ? [`<link rel="icon" href="${escapeMarkup(toMediaUrl(icon))}">`] : []),
    `<link rel="preload" href="${ASSETS_URL}/fonts/club-sans.woff2" as="font" type="font/woff2" crossorigin>`,
    `<link rel="stylesheet" href="${siteStylesheetUrl}">`,
    ...(colourRule ? [`<style>${colourRule}</style>`] : []),
    '</head>',
    '',
  ].join('\n');
}

/** The reCAPTCHA script, which protects message forms from spam. Empty without a key. */
export function recaptchaScript(key: string): string {
  const isValidKey = /^[\w-]+$/.test(key);
  return isValidKey
    ? `<script src="https://www.google.com/recaptcha/api.js?render=${key}" data-key="${key}" defer></script>`
    : '';
}

/** The end of every page: the video player and the scripts. */
export const bodyEnd = [
  '<!--scrip file-->',
  '<div class="modal" id="modal-video"><div class="modal-dialog modal-dialog-centered max600"><div class="modal-content"><div class="close-modal" data-bs-dismiss="modal" aria-label="Close"></div><div><div class="embed-container"></div></div></div></div></div>',
  templateTag("<%- include(globalPath + '/latestJS.ejs' ) %>"),
  '</body>',
  '</html>',
].join('\n');
