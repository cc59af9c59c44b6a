import type { SearchEntry } from '@app/area-search';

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
      estadísticas de la web, cuántas visitas, editar la web, cambiar la portada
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
      horario en la web, álbum de fotos, botón de inscripción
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
      volver a la versión anterior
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
      patrocinador nuevo, logo, colaboradores, banner de patrocinador, logo de empresa
    `,
  },
  {
    name: 'websiteSettings',
    icon: 'settings-outline',
    opens: { appPath: '/app/website/siteSettings' },
    needs: ['isWebmaster'],
    words: `
      domain, web address, contact form, colours of the website, facebook link,
      dominio, dirección de la web, formulario de contacto, colores de la web
    `,
  },
  {
    name: 'createWebsite',
    icon: 'globe-outline',
    opens: { appPath: '/app/club-website' },
    needs: ['clubAdmin'],
    isAvailable: ({ rights }) => !rights.isWebmaster,
    words: `
      website, create a website, first website, webmaster, homepage, page for the club, our webpage,
      build a site, club homepage, website builder, go online, web presence,
      página web, crear la web, primera web, quién lleva la web, hacer una web, página del club,
      estar en internet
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
