/** Translates the older client's chart settings into options of the page's chart library. */
import { convertDate, dateToStr } from "../../lib/dates";
import { compressedNumber } from "../../lib/values";
import { markup, Markup } from "../../toolkit/markup";
import { mp } from "../money";

export type Unit = "number" | "percent" | "dollars";
type Options = Record<string, any>; // of the chart library

/** A point with additional data of the older client. */
export interface Point {
  x?: number;
  y?: number;
  /**
   * Overrides the chart's unit for the value of this point in the tooltip.
   */
  __view?: Unit;
  to_object?: { Ticker?: string };
  to_objectGl?: { name?: string };
}
export interface Series {
  name?: string;
  color?: string;
  data: Point[];
}

export interface ChartSettings {
  type?: string;
  height?: number;
  width?: number;
  xAxis?: boolean;
  bubbleSize?: string | number;
  plotOptionsSeries?: object;
  xAxisOpposite?: boolean;
  /** Additional axes. */
  yAxis?: object | object[];
  secondYAxis?: boolean;
  ypadding?: number;
  ytickAmount?: number;
  xtype?: string;
  /**
   * Called once, while the options are being built, so later changes don't reach the chart.
   */
  categories?(): unknown[];
  reversed?: boolean;
  disableXLabels?: boolean;
  disableYLabels?: boolean;
  yGridLineWidth?: number;
  disableTooltip?: boolean;
  xtitle?: string;
  ytitle?: string;
  defaultTooltip?: boolean;
  addLegend?: boolean;
  removeLegend?: boolean;
  tooltipFormatter?(): string;
  floor?: number;
  /** The unit of each y axis. */
  views?: ({ v?: Unit } | undefined)[];
  ymax?: number;
  ymin?: number;
  displayType?: string;
  caption?: string;
}

/**
 * One entry under the pointer. The library passes it as `this` to the tooltip's formatter, alone
 * or within `points` if the tooltip is shared.
 */
interface Hovered {
  x?: number | string;
  y?: number;
  series: { name: string; color?: string };
  point?: Point;
}
type TooltipContext = Hovered & { points?: Hovered[] };
interface LabelContext {
  value: number;
  axis: { defaultLabelFormatter: { call(context: unknown): string } };
}

const FONT = "'Segoe UI', SegoeUI, 'Helvetica Neue', Helvetica, Arial, sans-serif";
const GRID_COLOR = "rgb(228, 221, 222)";
const LABEL_COLOR = "#27a9e6";
const DEFAULT_HEIGHT = 400;

/** `ratio` scales the texts and most other sizes. */
function baseOptions(ratio: number, isForPdf: boolean): Options {
  // With a ratio of 2, size(15) is 30 and font(11) gives "22px". Values written without these
  // helpers, such as grid line widths, stay the same at any ratio.
  const size = (pixels: number) => pixels * ratio;
  const font = (pixels: number, more?: object) => ({ fontSize: `${size(pixels)}px`, ...more });
  const dataLabels = (more?: object) => ({ style: font(8), ...more });
  // Shared by spline and areaspline. The width on hover equals the normal one, so lines don't grow
  // under the pointer.
  const line = {
    animation: false,
    lineWidth: size(1),
    states: { hover: { lineWidth: size(1), marker: { fillColor: "black" }, halo: false } },
  };
  return {
    chart: {
      style: { fontFamily: FONT },
      backgroundColor: isForPdf ? "#fff" : "transparent",
      spacing: [8, 8, 8, 8].map(size),
    },
    title: { text: "" },
    subtitle: { text: "" },
    exporting: { enabled: false },
    credits: { enabled: false },
    rangeSelector: { inputEnabled: false, selected: 3 },
    xAxis: [
      {
        crosshair: true,
        labels: { enabled: true, distance: size(15), padding: size(5), style: font(11, { color: LABEL_COLOR }) },
        lineWidth: 0,
        gridLineWidth: 0,
        gridLineColor: GRID_COLOR,
        minorTickLength: size(2),
        tickWidth: size(1),
        tickColor: "transparent",
        title: { enabled: false, text: "Date", style: font(10) },
        minPadding: 0.04,
        maxPadding: 0.04,
        offset: size(20),
        tickPixelInterval: size(100),
      },
    ],
    yAxis: [
      {
        padding: 0,
        offset: 10,
        title: { enabled: false },
        startOfWeek: 0,
        gridLineWidth: 1,
        gridLineColor: GRID_COLOR,
        tickLength: 0,
        tickPixelInterval: size(100),
        opposite: true,
        labels: {
          enabled: true,
          padding: size(5),
          distance: size(-25),
          y: size(3),
          style: font(11, { color: LABEL_COLOR }),
        },
      },
    ],
    tooltip: {
      shared: true,
      useHTML: true,
      backgroundColor: "rgba(247,247,247,1)",
      crosshairs: true,
      style: { zIndex: 500 },
    },
    legend: {
      enabled: true,
      align: "center",
      itemStyle: font(10, { fontWeight: 500, padding: `${size(10)}px` }),
      symbolHeight: size(14),
      symbolWidth: size(14),
      padding: size(8),
      lineHeight: size(16),
      margin: size(24),
      symbolPadding: size(2),
      itemDistance: size(50),
      // The library calls this with the series as `this`, so it can't be an arrow function.
      // Passing the name through markup escapes it.
      labelFormatter(this: { name: string }) {
        return String(markup`${this.name}`);
      },
    },
    plotOptions: {
      bar: {
        animation: false,
        dataLabels: dataLabels({ enabled: true }),
        pointPadding: 0.1,
        groupPadding: 0.1,
        color: "rgba(52, 100, 166, 0.3)",
        borderColor: "rgba(52, 100, 166, 0.8)",
      },
      pie: {
        animation: false,
        size: isForPdf ? "85%" : "65%",
        dataLabels: {
          connectorWidth: size(1),
          distance: size(30),
          connectorPadding: size(5),
          padding: size(5),
          style: font(16),
        },
      },
      bubble: { animation: false, minSize: "4%", maxSize: "10%", lineWidth: 0, dataLabels: dataLabels() },
      columnrange: { animation: false, color: "rgba(33,33,33, 0.3)", dataLabels: dataLabels() },
      spline: { ...line, marker: { radius: size(2) }, dataLabels: dataLabels() },
      areaspline: {
        ...line,
        fillOpacity: 0.2,
        marker: { enabled: false, radius: size(4), symbol: "circle" },
        dataLabels: dataLabels(),
      },
      areasplinerange: { animation: false, fillOpacity: 0.2, dashStyle: "Dot", dataLabels: dataLabels() },
    },
  };
}

/**
 * Returns a normal function because the library supplies the axis and value as `this`. Percentages
 * keep the library's own number format, while the other units are shortened by compressedNumber.
 */
const axisLabel = (unit: Unit) =>
  function (this: LabelContext): string {
    if (unit === "percent") return `${this.axis.defaultLabelFormatter.call(this)} %`;
    const number = compressedNumber(this.value, 2);
    return unit === "dollars" ? `$ ${number}` : String(number);
  };

/**
 * Dollars are rounded to whole amounts and stay markup, so they are inserted unescaped. Other
 * values get two decimals: 3.14159 becomes "3.14", or "3.14 %" as a percentage.
 */
function formatValue(value: number, unit: Unit): Markup | string {
  if (unit === "dollars") return new Markup(mp.dollars(Math.round(value), { precision: 0 }));
  return value.toFixed(2) + (unit === "percent" ? " %" : "");
}

/** Names of series and objects are escaped. */
function tooltipFormatter(settings: ChartSettings, unit: Unit, xTitle?: string) {
  // Adds what a point stands for to the series name: a Ticker of "ABC" gives " (ABC)", and with
  // displayType "points" the object's name follows without brackets. Points without such an object
  // add nothing.
  const detailsOf = ({ to_object, to_objectGl }: Point): string => {
    if (settings.displayType === "points") return to_objectGl ? ` ${to_objectGl.name ?? ""}` : "";
    return to_object ? ` (${to_object.Ticker ?? ""})` : "";
  };
  return function (this: TooltipContext): string {
    // A tooltip for a single point has no `points`, and then the context itself describes the
    // point.
    const points = this.points ?? [this];
    // On a time axis x is a timestamp in milliseconds. On others it is shown as it is.
    const x = settings.xtype === "datetime" ? convertDate(dateToStr(new Date(Number(this.x)))) : this.x;
    // The base options name the x axis "Date" even while its title is disabled, so the series name
    // is used only if that text is empty.
    const suffix = xTitle || points[0]?.series.name;
    const head = suffix ? markup`${x} - <b>${suffix}</b>` : markup`<b>${x}</b>`;
    const lines = points.map((hovered) => {
      const { series, y = 0 } = hovered;
      const point = hovered.point ?? (hovered as Point); // newer versions of the library pass the points themselves
      // The unit of the point wins over that of the chart. A missing y counts as 0.
      const value = formatValue(y, point.__view ?? unit);
      return markup`<br><span style="color:${series.color}">●</span> ${series.name}${detailsOf(point)}: <b>${value}</b>`;
    });
    return String(markup`${head}${lines}`);
  };
}

export function chartOptions(
  series: Series[],
  settings: ChartSettings,
  unit: Unit,
  ratio: number,
  isForPdf: boolean,
): Options {
  // The tree is new for each call, so the changes below affect this chart alone. The order
  // matters, since later settings override earlier ones.
  const options = baseOptions(ratio, isForPdf);
  const { legend, plotOptions, tooltip } = options;
  // These are references into the options, so changing them changes what the library receives. `y`
  // is the first y axis only.
  const [x] = options.xAxis;
  const [y] = options.yAxis;
  // the `disable…` settings apply even if their value is false
  const has = (name: keyof ChartSettings) => settings[name] !== undefined;
  // The series aren't copied, which lets Graph thin out their points after this function has
  // returned.
  options.series = series;
  // The check for undefined lets an explicit false hide the labels, while a missing setting keeps
  // them.
  if (has("xAxis")) x.labels.enabled = Boolean(settings.xAxis);
  if (has("bubbleSize")) plotOptions.bubble.maxSize = settings.bubbleSize;
  if (has("plotOptionsSeries")) plotOptions.series = settings.plotOptionsSeries;
  if (settings.xAxisOpposite) x.opposite = true;
  // Wrapping and flattening accepts both forms: one axis object becomes a list of one, and a list
  // stays as it is.
  if (settings.yAxis) options.yAxis.push(...[settings.yAxis].flat());
  // The copy is taken before `y` gets its grid width, title, floor and limits, so those settings
  // don't reach the second axis. Its labels are copied as well, to keep the two independent.
  if (settings.secondYAxis) options.yAxis.push({ ...y, labels: { ...y.labels }, opposite: false });
  // Runs after the additional axes are in the list, so padding and tick amount apply to them too.
  for (const axis of options.yAxis) {
    if (has("ypadding")) Object.assign(axis, { minPadding: settings.ypadding, maxPadding: settings.ypadding });
    if (has("ytickAmount")) axis.tickAmount = settings.ytickAmount;
  }
  if (settings.xtype) x.type = settings.xtype;
  if (settings.categories) x.categories = settings.categories();
  if (has("reversed")) x.reversed = settings.reversed;
  // Comes after the xAxis setting and therefore wins over it.
  if (has("disableXLabels")) x.labels.enabled = false;
  // The offset drops from 10 to 0 along with the labels.
  if (has("disableYLabels")) Object.assign(y, { labels: { ...y.labels, enabled: false }, offset: 0 });
  if (has("yGridLineWidth")) y.gridLineWidth = settings.yGridLineWidth;
  if (settings.xtitle) Object.assign(x.title, { enabled: true, text: settings.xtitle });
  if (settings.ytitle) y.title = { enabled: true, text: settings.ytitle };
  if (has("disableTooltip")) tooltip.enabled = false;
  // Has to follow the xtitle setting, because the title's text is read here for the tooltip's
  // heading. With defaultTooltip the library keeps its own format.
  if (!settings.defaultTooltip) tooltip.formatter = tooltipFormatter(settings, unit, x.title.text);
  if (settings.addLegend) legend.enabled = true;
  // If both legend settings are given, removal wins.
  if (settings.removeLegend) legend.enabled = false;
  // Assigned last, so a custom formatter replaces the one above even if defaultTooltip is set.
  if (settings.tooltipFormatter) tooltip.formatter = settings.tooltipFormatter;
  // A height of 0 counts as missing and becomes 400.
  Object.assign(options.chart, { type: settings.type, height: settings.height || DEFAULT_HEIGHT });
  if (settings.width) options.chart.width = settings.width;
  y.floor = settings.floor;
  // Runs last over the complete list, so `views` follows its order: first axis, additional ones,
  // second axis. With the unit "dollars" and views [undefined, { v: "percent" }], the first axis
  // shows "$" and the next "%". Copying the labels keeps settings such as `enabled: false`.
  for (const [i, axis] of options.yAxis.entries())
    axis.labels = { ...axis.labels, formatter: axisLabel(settings.views?.[i]?.v ?? unit) };
  // Tested against undefined because 0 is a valid limit.
  if (has("ymax")) y.max = settings.ymax;
  if (has("ymin")) y.min = settings.ymin;
  return options;
}
