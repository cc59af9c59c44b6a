/*
 * Ties phrases that people may type, in English and Spanish, to the parts of the app that deal
 * with a club's website. Apart from one small test of rights it is plain data, handed over as the
 * default export. The entries divide by right: those that name `isWebmaster` open `/app/website`
 * or a page below it, the one that names `clubAdmin` opens `/app/club-website`, and the last names
 * neither a right nor a page. Common words such as "website" stand in several entries, so the
 * words alone don't settle which entry suits a person; the rights matter too.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases in `words`, so a phrase can't contain a comma itself. The line
 * breaks and the indentation are part of the template string as well. A path doesn't identify an
 * entry: `websitePages` and `unpublish` both open `/app/website/pages`, but the second is marked
 * with `isHelp` and holds the phrases about taking something down, such as "delete page". The
 * `name` is what differs from entry to entry, so a new one needs its own. `satisfies` checks the
 * entries against `SearchEntry` at compile time, while the array keeps its more exact inferred
 * type.
 */
export default [
  {
    name: 'websiteEditor',
    icon: 'globe-outline',
    opens: { appPath: '/app/website' },
    needs: ['isWebmaster'],
    words: `
      website, webpage, site, visitors of the website, how many people read the website, traffic,
      publish the website, page views, analytics, statistics, visitor numbers,
      how popular is the website, edit the website, change the homepage, website admin,
      web, página web, cuánta gente lee la web, visitas de la web, publicar la web,
      estadísticas de la web, cuántas visitas, editar la web, cambiar la portada,
      how many clicks, who looks at our site, change the front page, background of the website,
      make the website nicer, cambiar la portada de la web, cuántos clics, arreglar la web,
      edit website, change website, homepage, web stats, start page, editar web, cambiar web, portada,
      colores de la web,
      open website editor, abrir editor
    `,
  },
  {
    name: 'websitePages',
    icon: 'document-text-outline',
    opens: { appPath: '/app/website/pages' },
    needs: ['isWebmaster'],
    words: `
      new page, article with photos, news on the website, change training times on the website,
      edit a page, summer camp page, button to register, gallery, team photos in a gallery,
      frequently asked questions, faq, menu of the website, news, write about a match, create page,
      change text, match article, publish an article, put a report on the front page,
      questions and answers, q and a, answer common questions, opening hours, training schedule online,
      registration button, photo album, slideshow,
      página nueva, artículo con fotos, noticia en la web, cambiar horarios en la web,
      editar una página, página del campamento, galería de fotos, preguntas frecuentes, menú de la web,
      noticias, crear página, cambiar texto, publicar un artículo, preguntas y respuestas,
      horario en la web, álbum de fotos, botón de inscripción,
      put the summer camp online, new picture gallery, change a sentence on the website,
      training times are wrong on the website, add a map to the website, write about the club’s history,
      new heading, page for sponsors, cambiar un texto de la web, la web tiene mal el horario,
      historia del club, poner el campus en la web,
      article, edit page, menu, menu order, video on the website, text on the website,
      start page of the website, artículo, menú, galería, editar página, vídeo en la web,
      press release, news item, nota de prensa,
      put news on the site, poner noticias en la web, horario en la página, results on the page,
      quiénes somos,
      upload photos to the website
    `,
  },
  {
    name: 'unpublish',
    icon: 'eye-off-outline',
    opens: { appPath: '/app/website/pages' },
    needs: ['isWebmaster'],
    isHelp: true,
    words: `
      remove a photo from the website, take down a picture, delete a page, undo publishing,
      published by mistake, hide a page, unpublish, a mother wants a photo removed, take a photo down,
      take down a photo, retirar una foto, delete picture, remove an image, photo must go,
      take article offline, undo, revert, restore the old version, go back to the old version,
      hide an article,
      quitar una foto de la web, borrar una página, publicado por error, deshacer la publicación,
      ocultar una página, borrar foto, quitar imagen, quitar un artículo, deshacer,
      volver a la versión anterior,
      take the old article off, mistake on the homepage, wrong news online, photo must come down,
      page is out of date, quitar una noticia vieja, hay un error en la web, borrar algo de la web,
      take down, delete page, remove article, remove photo, hide page, quitar página, borrar artículo,
      ocultar,
      photo of kid must go, sigue saliendo lo viejo
    `,
  },
  {
    name: 'websiteSponsors',
    icon: 'star-outline',
    opens: { appPath: '/app/website/sponsors' },
    needs: ['isWebmaster'],
    words: `
      new sponsor, sponsor logo, advertiser, partners, sponsor banner, new partner, company logo,
      sponsor with an end date,
      patrocinador nuevo, logo, colaboradores, banner de patrocinador, logo de empresa,
      kit sponsor, sponsor’s logo is old, link to the sponsor, take off a sponsor, quitar un patrocinador,
      el logo del patrocinador es viejo
    `,
  },
  {
    name: 'websiteSettings',
    icon: 'settings-outline',
    opens: { appPath: '/app/website/siteSettings' },
    needs: ['isWebmaster'],
    words: `
      imprint,
      the club’s email address, change the club’s email address, cambiar el correo del club,
      domain, web address, contact form, colours of the website, facebook link,
      dominio, dirección de la web, formulario de contacto, colores de la web,
      our own address, www, hide us from google, can’t be found on google, nobody can find our club,
      impressum, legal notice, cookies, aviso legal, no salimos en google, nuestra dirección web,
      google, seo, dirección web
    `,
  },
  {
    name: 'createWebsite',
    icon: 'globe-outline',
    opens: { appPath: '/app/club-website' },
    needs: ['clubAdmin'],
    // `needs` names a right that has to be there, but this entry also depends on one being absent,
    // which takes a function. For a club admin whose `isWebmaster` is false or undefined the
    // result is true; once it is set, the result is false. Without this condition, an admin who is
    // also a webmaster would qualify both here and for `websiteEditor`, and "homepage", which
    // stands in both lists, would lead to creating a website as well as to editing it. The caller
    // has to pass `rights`, because it is read without a check.
    isAvailable: ({ rights }) => !rights.isWebmaster,
    words: `
      hide a page of the website,
      website, create a website, first website, webmaster, homepage, page for the club, our webpage,
      build a site, club homepage, website builder, go online, web presence,
      página web, crear la web, primera web, quién lleva la web, hacer una web, página del club,
      estar en internet,
      we want a homepage, free website, start a site, queremos una web, web gratis,
      create website, crear web
    `,
  },
  {
    name: 'seeWebsite',
    title: 'sideMenu.website',
    icon: 'globe-outline',
    isHelp: true,
    words: `
      club facebook page, instagram of the club, facebook group,
      facebook del club, instagram del club,
      homepage of the club, see the website, internet page, website, webpage, training times online,
      página web del club, ver la web, web, página web
    `,
  },
] satisfies SearchEntry[];
