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

const serverDate = /^(\w{3}), (\d+) (\w{3}) (\d{4}) (\d\d:\d\d)/;

/** "Mon, 05 Feb 2024 09:03:07" as "Mon, 5 Feb 2024, 09:03". It stays the server's time, whose zone is not told. */
export function formatDate(text: string): string {
    const [, weekday, day, month, year, time] = serverDate.exec(text) ?? [];
    return time ? `${weekday}, ${Number(day)} ${month} ${year}, ${time}` : text;
}

/** The same as "2024-02-05T09:03:07", for `<time>`. */
export function toIsoDate(text: string): string | undefined {
    const date = new Date(`${text} UTC`);
    return Number.isNaN(date.getTime()) ? undefined : date.toISOString().slice(0, 19);
}

/** Only what tells it from today: the time, the day, or the day with its year. */
export function formatShortDate(text: string, now = new Date()): string {
    const [, , day, month, year, time] = serverDate.exec(text) ?? [];
    if (!time) return text;
    const [, thisMonth, thisDay, thisYear] = now.toDateString().split(" ");
    if (year !== thisYear) return `${Number(day)} ${month} ${year}`;
    return month === thisMonth && day === thisDay ? time : `${Number(day)} ${month}`;
}

/** The names that are set, for a `class` attribute. */
export const classes = (...names: unknown[]) => names.filter(Boolean).join(" ");
