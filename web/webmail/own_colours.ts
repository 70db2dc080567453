// Many mail programs write black on white into every line, and mean nothing by it.
const black = /^(|black|windowtext|inherit|#[0-3]{3}|#([0-3][\da-f]){3}|rgb\([1-6]?\d, [1-6]?\d, [1-6]?\d\))$/i;
const white = /^(|white|transparent|initial|inherit|#fff(fff)?|rgb\(255, 255, 255\))$/i;

function isColoured(element: HTMLElement): boolean {
    const { style } = element;
    const given = (name: string) => element.getAttribute(name) ?? "";
    return (
        ![style.color, given("color"), given("text")].every((colour) => black.test(colour)) ||
        ![style.backgroundColor, given("bgcolor"), given("background")].every((colour) => white.test(colour)) ||
        /gradient|(color|background)[^;]*important/.test(style.cssText)
    );
}

/** Mail with colours of its own counts on white paper. All other mail can be given the colours of a dark page. */
export const hasOwnColours = (content: HTMLElement) =>
    [content, ...content.querySelectorAll<HTMLElement>("[style], [color], [bgcolor], [background]")].some(isColoured);
