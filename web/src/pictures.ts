// Pictures from outside. A file of a kilobyte can ask for any amount of memory, so the program draws them. The page's policy
// allows only the "blob:" addresses that are made here, which no profile or style sheet can name.
import { call } from "./bridge.ts";

interface Picture {
    address: string;
    pixels: number;
}

const drawn = new Map<string, Promise<Picture | undefined>>();

// The longer side gets `least` to `most` pixels. `source` is a web address, a data address or the text of an SVG.
export function drawPicture(source: string, least: number, most: number): Promise<Picture | undefined> {
    const key = `${least} ${most} ${source}`;
    const drawing = drawn.get(key) ?? draw(source, least, most).catch(() => {
        drawn.delete(key); // so that the next visit downloads it again
        return undefined;
    });
    drawn.set(key, drawing);
    return drawing;
}

async function draw(source: string, least: number, most: number): Promise<Picture | undefined> {
    const png = new Uint8Array(await call("draw_picture", { source, least, most }));
    if (!png.length) return undefined;
    const header = new DataView(png.buffer);
    return { address: URL.createObjectURL(new Blob([png], { type: "image/png" })), pixels: header.getUint32(16) * header.getUint32(20) };
}

const pictureInStyle = /url\(\s*(?:"(data:image\/[^"]*)"|'(data:image\/[^']*)'|(data:image\/[^\s()]*))\s*\)/gi;

// The style sheet with its pictures drawn. What is hidden from this search by escapes just isn't loaded.
export async function withPictures(css: string): Promise<string> {
    const pictures = new Map([...css.matchAll(pictureInStyle)].slice(0, 50).map(([address, ...quoted]) => [address, quoted.find(Boolean)!]));
    let pixels = 2048 ** 2; // for all together
    for (const [address, source] of pictures) {
        const picture = pixels > 0 ? await drawPicture(source, 1, Math.floor(Math.sqrt(pixels))) : undefined;
        pixels -= picture?.pixels ?? 2 ** 20; // seconds may have gone into one that asks for too much
        pictures.set(address, picture ? `url("${picture.address}")` : "none");
    }
    return css.replace(pictureInStyle, (address) => pictures.get(address) ?? "none");
}
