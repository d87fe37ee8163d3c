import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import {
  calculateAttendanceMetrics,
  type DayFigures,
  DEFAULT_SCHEDULE,
  type Schedule,
  typedTimeOfDay,
  type WorkingDay,
} from './workingDay.ts'

const SUNDAY = '2025-01-05'
const FRIDAY = '2025-01-03'
const NIGHT: Schedule = { ...DEFAULT_SCHEDULE, start_time: '22:00', end_time: '06:00', is_overnight: 1 }
const ROUND_THE_CLOCK: Schedule = { ...DEFAULT_SCHEDULE, start_time: '08:00', end_time: '08:00' }

const figuresOf = (day: Partial<WorkingDay>) =>
  calculateAttendanceMetrics({ attendanceDate: SUNDAY, status: 'PRESENT', ...day }) as DayFigures

type Day = [status: string, checkIn: string, checkOut: string]
type Figures = [status: string, worked: number, hours: number, late: number, early: number, overtime: number]

function assertFigures(days: [Day, Figures][], more: Partial<WorkingDay> = {}): void {
  for (const [[status, checkIn, checkOut], expected] of days) {
    const day = figuresOf({ status, checkIn, checkOut, ...more })
    const { worked_minutes, worked_hours, late_minutes, early_leave_minutes, overtime_minutes } = day
    assert.deepEqual(
      [day.status, worked_minutes, worked_hours, late_minutes, early_leave_minutes, overtime_minutes],
      expected,
      `${status} ${checkIn} ${checkOut}`,
    )
  }
}

describe('attendance figures', () => {
  it('count a late arrival only after the grace period, but then the whole delay', () =>
    assertFigures([
      [
        ['PRESENT', '09:15', '17:00'],
        ['PRESENT', 465, 7.75, 0, 0, 0],
      ],
      [
        ['PRESENT', '09:16', '17:00'],
        ['LATE', 464, 7.73, 16, 0, 0],
      ],
      [
        ['PRESENT', '09:00', '16:45'],
        ['PRESENT', 465, 7.75, 0, 0, 0],
      ],
      [
        ['PRESENT', '09:00', '16:44'],
        ['PRESENT', 464, 7.73, 0, 16, 0],
      ],
      [
        ['PRESENT', '08:30', '17:20'],
        ['PRESENT', 530, 8.83, 0, 0, 50],
      ],
      [
        ['PRESENT', '09:00', '17:25'],
        ['PRESENT', 505, 8.42, 0, 0, 0],
      ],
      [
        ['PRESENT', '09:00', '17:30'],
        ['PRESENT', 510, 8.5, 0, 0, 30],
      ],
      [
        ['PRESENT', '09:40', ''],
        ['LATE', 0, 0, 40, 0, 0],
      ],
      [
        ['ABSENT', '', ''],
        ['ABSENT', 0, 0, 0, 0, 0],
      ],
      [
        ['LATE', '', ''],
        ['LATE', 0, 0, 0, 0, 0],
      ],
      [
        ['HOLIDAY', '10:00', '15:00'],
        ['HOLIDAY', 300, 5, 0, 0, 300],
      ],
      [
        ['late', '09:00', '17:00'],
        ['PRESENT', 480, 8, 0, 0, 0],
      ],
      [
        ['EXCUSED', '11:00', '17:00'],
        ['EXCUSED', 360, 6, 120, 0, 0],
      ],
      [
        ['ON_LEAVE', '11:00', '16:00'],
        ['ON_LEAVE', 300, 5, 0, 60, 0],
      ],
      [
        ['WEEKEND', '10:00', '14:00'],
        ['WEEKEND', 240, 4, 60, 0, 240],
      ],
    ]))

  it('count work on a weekend as overtime', () =>
    assertFigures(
      [
        [
          ['PRESENT', '10:00', '14:00'],
          ['PRESENT', 240, 4, 0, 0, 240],
        ],
        [
          ['PRESENT', '10:00', '10:20'],
          ['PRESENT', 20, 0.33, 0, 0, 0],
        ],
        [
          ['LATE', '09:00', '17:00'],
          ['LATE', 480, 8, 0, 0, 480],
        ],
        [
          ['', '', ''],
          ['WEEKEND', 0, 0, 0, 0, 0],
        ],
      ],
      { attendanceDate: FRIDAY },
    ))

  it('continue after midnight for a night shift', () => {
    assertFigures(
      [
        [
          ['PRESENT', '22:10', '06:05'],
          ['PRESENT', 475, 7.92, 0, 0, 0],
        ],
        [
          ['PRESENT', '23:00', '07:00'],
          ['LATE', 480, 8, 60, 0, 60],
        ],
        [
          ['PRESENT', '22:00', '22:00'],
          ['PRESENT', 1440, 24, 0, 0, 960],
        ],
        [
          ['PRESENT', '00:30', '06:00'],
          ['LATE', 330, 5.5, 150, 0, 0],
        ],
        [
          ['PRESENT', '17:00', '09:00'],
          ['PRESENT', 960, 16, 0, 0, 480],
        ],
      ],
      { shift: NIGHT },
    )
  })

  it('tell the end of a 24-hour shift from leaving it early', () =>
    assertFigures(
      [
        [
          ['PRESENT', '07:50', '08:00'],
          ['PRESENT', 1450, 24.17, 0, 0, 0],
        ],
        [
          ['PRESENT', '08:00', '09:15'],
          ['PRESENT', 1515, 25.25, 0, 0, 75],
        ],
        [
          ['PRESENT', '08:10', '07:55'],
          ['PRESENT', 1425, 23.75, 0, 0, 0],
        ],
        [
          ['PRESENT', '08:00', '13:00'],
          ['PRESENT', 300, 5, 0, 1140, 0],
        ],
      ],
      { shift: ROUND_THE_CLOCK },
    ))

  it('use the minutes that a manager has set, and derive the status from them', () => {
    const times = { checkIn: '10:00', checkOut: '17:00' }
    const excused = figuresOf({ ...times, status: 'LATE', set: { late_minutes: 0, overtime_minutes: 90 } })
    assert.deepEqual([excused.status, excused.overtime_hours, excused.worked_minutes], ['PRESENT', 1.5, 420])
    assert.equal(figuresOf({ checkIn: '09:00', set: { late_minutes: 25 } }).status, 'LATE')
  })

  it('count every minute if the shift has no grace period', () => {
    const strict = { ...DEFAULT_SCHEDULE, grace_in_minutes: 0, overtime_threshold_minutes: -5 }
    const { late_minutes, overtime_minutes } = figuresOf({
      shift: strict,
      checkIn: '09:01',
      checkOut: '17:02',
    })
    assert.deepEqual([late_minutes, overtime_minutes], [1, 2])
  })

  it('are replaced by the reason if a time is invalid', () => {
    const refusals: [Partial<WorkingDay>, RegExp][] = [
      [{ status: 'ABSENT', shift: { ...NIGHT, start_time: '9:00' } }, /^الوردية المحددة لا تحتوي/],
      [{ checkIn: '9:00', checkOut: 'x' }, /^صيغة وقت الحضور \(9:00\)/],
      [{ checkOut: '24:00' }, /^صيغة وقت الانصراف \(24:00\)/],
      [{ checkOut: '17:00' }, /^لا يمكن تسجيل وقت الانصراف بدون/],
      [{ checkIn: '17:00', checkOut: '09:00' }, /^وقت الانصراف \(09:00\) .+ \(17:00\) في نفس اليوم\.$/],
    ]
    for (const [day, refusal] of refusals)
      assert.match((figuresOf(day) as unknown as { refusal: string }).refusal, refusal)
  })
})

it('reads times of day as users type them', () => {
  const typed = ['8:15', '0815', '٨:١٥', ' 08.15 ', '17:30', '24:00', '8', 'x']
  const kept = ['08:15', '08:15', '08:15', '08:15', '17:30', '24:00', '8', 'x']
  assert.deepEqual(typed.map(typedTimeOfDay), kept)
})
