/** YOUTUBE_LINK: draws a link to a video on the internet, with its thumbnail. */
import { type Markup, markup } from "../../../source/ui/markup.ts";
import { pictureAddress } from "../other/pictureData.ts";
import { type Drawer, markupText } from "./drawing.ts";
import { safeAddress } from "./links.ts";
import { readYouTubeLink } from "./messageBodies.ts";

type VideoLink = NonNullable<ReturnType<typeof readYouTubeLink>>;

export const drawVideoLink: Drawer = ({ Msg }, { msgIdx }) => {
  const video = readYouTubeLink(Msg);
  if (!video) throw new Error("A video link without a body");
  const html = videoPreview(video, msgIdx);
  return { html, notifyText: markupText("preview.imagePosted"), isBlock: true, quote: () => html };
};

/**
 * Title and thumbnail both link to the video. The IDs of the elements contain the video's hash and the message's
 * number.
 */
function videoPreview(video: VideoLink, msgIdx: number): Markup {
  const { Title, Link, Thumbnail, ThumbnailWidth: width, ThumbnailHeight: height, URLHash } = video;
  const address = Link && safeAddress(Link);
  const link = address && markup` href="${address}" title="${address}" target="_blank"`;
  const title = markup`<a${link}><b>YOUTUBE</b>: ${Title}</a>`;
  const head = markup`<div class="ov-video-head"><i class="fa fa-youtube-play"></i> ${title}</div>`;
  const source = pictureAddress(Thumbnail);
  if (!source) return head;
  const key = `${URLHash}${msgIdx}`;
  const dimensions = width > 0 && height > 0 && markup` width="${width}" height="${height}"`;
  const picture = markup`<img id="img_${key}" src="${source}"${dimensions} alt="">`;
  return markup`${head}<a id="link_${key}" class="ov-video"${link}>${picture}</a>`;
}
