export const formatNumber = (number: number) => number.toLocaleString("en");

/** "1 message", "2,500 messages". */
export const counted = (count: number, one: string, many = `${one}s`) =>
    `${formatNumber(count)} ${count === 1 ? one : many}`;

export function formatSize(bytes: number): string {
    if (bytes < 1024) return bytes ? counted(bytes, "byte") : "< 1 KB"; // sizes rounded to KB come as 0
    const units = ["KB", "MB", "GB", "TB"];
    const power = Math.min(Math.floor(Math.log2(bytes) / 10), units.length);
    const size = bytes / 1024 ** power;
    return `${size.toLocaleString("en", { maximumFractionDigits: size < 10 && power > 1 ? 1 : 0 })} ${units[power - 1]}`;
}

/** In the largest unit that it fills: "90 seconds" become "1.5 minutes". */
export function formatDuration(seconds: number): string {
    const units = Object.entries({ day: 86_400, hour: 3600, minute: 60 });
    const [name, length] = units.find(([, length]) => seconds >= length) ?? ["second", 1];
    return counted(Math.round((10 * seconds) / length) / 10, name);
}

/** Where the reader is: "Mon", "Feb", "05", "2024" and "09:03:07". */
const partsOf = (date: Date) => date.toString().split(" ") as [string, string, string, string, string];

/** "Mon, 5 Feb 2024, 09:03". */
export function formatDate(unixTime: number): string {
    const [weekday, month, day, year, time] = partsOf(new Date(1000 * unixTime));
    return `${weekday}, ${Number(day)} ${month} ${year}, ${time.slice(0, 5)}`;
}

/** Only what tells it from today: the time, the day, or the day with its year. */
export function formatShortDate(unixTime: number): string {
    const [, month, day, year, time] = partsOf(new Date(1000 * unixTime));
    const [, thisMonth, thisDay, thisYear] = partsOf(new Date());
    if (year !== thisYear) return `${Number(day)} ${month} ${year}`;
    return month === thisMonth && day === thisDay ? time.slice(0, 5) : `${Number(day)} ${month}`;
}

/** The names that are set, for a `class` attribute. */
export const classes = (...names: unknown[]) => names.filter(Boolean).join(" ");

/** For searches, without case and accents: "ism" finds "İsmail", and "ırmak" finds "Irmak". */
export const bareOf = (text: string) =>
    text
        .toLowerCase()
        .normalize("NFKD")
        .replace(/[\u0300-\u036f]/g, "")
        .replaceAll("ı", "i");
